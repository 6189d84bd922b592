import type { MessageBoxOptions } from '../message-box'

/** The most names of sessions that the question lists. */
export const END_PROMPT_NAMES = 5

/** What to ask before a session ends: null when nothing would be lost. `below` names the sessions under it. */
export function endSessionPrompt(
  name: string,
  below: readonly string[],
  running: boolean,
): MessageBoxOptions | null {
  const common = { type: 'warning', defaultId: 1, cancelId: 0 } as const
  if (below.length === 0) {
    if (!running) return null
    return {
      ...common,
      title: 'Terminate Session',
      message: 'Do you want to terminate running processes?',
      buttons: ['Cancel', 'Terminate'],
    }
  }

  const them = below.length === 1 ? 'it' : 'them'
  const lines = [
    `${below.length === 1 ? '1 session sits' : `${below.length} sessions sit`} under it:`,
    ...below.slice(0, END_PROMPT_NAMES).map(name => `• ${name}`),
    ...(below.length > END_PROMPT_NAMES ? [`…and ${below.length - END_PROMPT_NAMES} more`] : []),
    '',
    `End This Only leaves ${them} running.`,
    `End All stops whatever runs in ${them} too.`,
    ...(running ? ['Its running processes will be terminated.'] : []),
  ]
  return {
    ...common,
    title: 'End Session',
    message: `End “${name}”?`,
    detail: lines.join('\n'),
    buttons: ['Cancel', 'End This Only', `End All ${below.length + 1}`],
  }
}

export type EndChoice = 'cancel' | 'this' | 'all'

/** Reads the pressed button. A box that was closed in another way ends nothing. */
export function endChoice(
  prompt: Pick<MessageBoxOptions, 'buttons' | 'cancelId'>,
  response: number,
): EndChoice {
  if (response === prompt.cancelId || response < 0 || response >= prompt.buttons.length) return 'cancel'
  return response === 2 && prompt.buttons.length === 3 ? 'all' : 'this'
}
