/** Makes the folder, unless it is there. Whether nobody else can enter it: whoever could would answer at our sockets. */
export function isOwnFolder(path: string): boolean
/**
 * Such a folder, at this path if possible. Sockets' paths must be short, so it lies in a folder that everybody shares, and somebody
 * else may have made it first.
 */
export function ownFolder(path: string): string
