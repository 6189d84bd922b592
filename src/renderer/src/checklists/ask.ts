/** The checklists change when the main process says so. What it can't be asked changes nothing. */
export async function ask<Answer>(request: Promise<Answer>): Promise<Answer | null> {
  try {
    return await request
  } catch (error) {
    console.error('[checklists] A change could not be made:', error)
    return null
  }
}
