/** What a failure says, whatever was thrown. */
export const errorWords = (error: unknown) => (error instanceof Error ? error.message : String(error))
