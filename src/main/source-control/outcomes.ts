/** The window tells the person of a failure; the log keeps it too. */
export async function logged<Answer>(problem: string, step: () => Promise<Answer>): Promise<Answer> {
  try {
    return await step()
  } catch (error) {
    console.error(problem, error)
    throw error
  }
}

/** For callers that read a failure in the answer. */
export async function asResult<Data>(problem: string, step: () => Promise<Data>) {
  try {
    return { success: true as const, data: await logged(problem, step) }
  } catch (error) {
    return { success: false as const, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' as const }
  }
}
