/** Folder and name; the folder ends with its slash, and is empty at the top. */
export function splitPath(path: string): [folder: string, name: string] {
  // A repository within this one is named with a slash at its end.
  const start = path.lastIndexOf('/', path.length - 2) + 1
  return [path.slice(0, start), path.slice(start)]
}
