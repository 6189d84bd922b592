/*
 * Checks `asHeard` and `isBehind` against the same pairs of an old snapshot and a heard state,
 * since both depend on whether the old question still waits.
 */
import { expect, test } from 'vitest'
import type { AgentPrompt } from '../../../../shared/conversation/agent-prompt'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { asHeard, type HeardState, isBehind } from './as-heard'

const QUESTION = { question: 'Which colour shall the button have?' } as AgentPrompt

// In the first row, 'Which colour shall…' loses its ellipsis and is then the start of the full
// question, so that one still waits and nothing is missing.
test.each<[old: Partial<ConversationSnapshot>, heard: HeardState, asks: boolean, lacksNews: boolean]>([
  [{ prompt: QUESTION }, { state: 'waiting', question: 'Which colour shall…' }, true, false],
  [{ prompt: QUESTION }, { state: 'waiting', question: 'Do you want to proceed?' }, false, true],
  [{ working: true }, { state: 'waiting', question: 'Do you want to proceed?' }, false, true],
  [{ prompt: QUESTION }, { state: 'working' }, false, false],
  [{ working: true }, { state: 'idle' }, false, true],
  [{}, { state: 'done' }, false, true],
  [{ prompt: QUESTION }, { state: 'idle' }, false, true],
  [{}, { state: 'idle' }, false, false],
])(
  'of %j, a page that hears %j shows a question: %s, and more to be read: %s',
  (old, heard, asks, lacksNews) => {
    // Without turns, `working: true` has no ended last turn to contradict it, so hearing 'idle'
    // means there is news.
    const snapshot = { working: false, prompt: null, turns: [], ...old } as ConversationSnapshot
    expect([asHeard(snapshot, heard).prompt !== null, isBehind(snapshot, heard)]).toEqual([asks, lacksNews])
  },
)
