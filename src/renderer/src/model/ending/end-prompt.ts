import type { MessageBoxOptions } from '../message-box'

/** The most names of sessions that the question lists. */
const END_PROMPT_NAMES = 5

/** Memos with words in them, which are deleted with their sessions. */
interface LostMemos {
  own: boolean
  /** How many of the sessions under it have one. */
  below: number
}

/** What to ask before a session ends: null when nothing would be lost. `below` names the sessions under it. */
export function endSessionPrompt(
  name: string,
  below: readonly string[],
  running: boolean,
  memos: LostMemos = { own: false, below: 0 },
): MessageBoxOptions | null {
  const common = { type: 'warning', defaultId: memos.own ? 0 : 1, cancelId: 0 } as const
  const alsoLost = [
    ...(memos.own ? ['Its memo will be deleted.'] : []),
    ...(running ? ['Its running processes will be terminated.'] : []),
  ]
  if (below.length === 0) {
    if (memos.own) {
      return {
        ...common,
        title: 'End Session',
        message: `End “${name}”?`,
        detail: alsoLost.join('\n'),
        buttons: ['Cancel', 'End Session'],
      }
    }
    if (!running) return null
    return {
      ...common,
      title: 'Terminate Session',
      message: `Do you want to terminate running processes in “${name}”?`,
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
    ...(memos.below > 0
      ? [`End All deletes ${memos.below === 1 ? '1 memo' : `${memos.below} memos`} there.`]
      : []),
    ...alsoLost,
  ]
  return {
    ...common,
    title: 'End Session',
    message: `End “${name}”?`,
    detail: lines.join('\n'),
    buttons: ['Cancel', 'End This Only', `End All ${below.length + 1}`],
  }
}

type EndChoice = 'cancel' | 'this' | 'all'

/** Reads the pressed button. A box that was closed in another way ends nothing. */
export function endChoice(
  prompt: Pick<MessageBoxOptions, 'buttons' | 'cancelId'>,
  response: number,
): EndChoice {
  if (response === prompt.cancelId || response < 0 || response >= prompt.buttons.length) return 'cancel'
  return response === 2 && prompt.buttons.length === 3 ? 'all' : 'this'
}
