// What is Codex's own in the walk.

import { until } from '../session.mjs'
import { approvePlan, openFromChat, sendOthers } from '../steps.mjs'

/** It asks in which worktree. */
export const newConversation = ['/new', '\r', '\r']

export const panels = {
  '/status': ['/status', '\r'],
  '/resume': ['/resume', '\r'],
  '/model': ['/model', '\r'],
  '/permissions': ['/permissions', '\r'],
  '/review': ['/review', '\r'],
  'the transcript (Ctrl+T)': ['\x14'],
}

/** Before the conversation's name, a terminal's title has a spinner, or a mark that blinks while Codex asks. */
export function stateInTitle(title) {
  if (/^[\u2800-\u28ff] /.test(title)) return 'working'
  return /^\[ . \] /.test(title) ? 'waiting' : 'idle'
}

/** All but the last one share a server in the background. */
export const day = {
  sessions: [
    { letter: 'A' },
    { letter: 'B' },
    { letter: 'C' },
    { letter: 'D', folder: 'other' },
    { letter: 'E', folder: 'other' },
    { letter: 'F', folder: 'third' },
    { letter: 'G', command: 'codex --no-daemon' },
  ],
  work: ['run: ls'],
  isDisturbed: true,
  shared: /app-server|code-mode-host/,
  changes: former => [
    { keys: newConversation, begins: true },
    { keys: ['/compact', '\r'] },
    ...(former ? [{ keys: [`/resume ${former}`, '\r'] }] : []),
  ],
}

export const steps = {
  // Its models ask while they go on working.
  'asks a question': async walk => {
    const session = await walk.session()
    await session.showChat()
    await session.write('choice: 4')
    if (!(await until(async () => (await session.chat()).includes('Which colour shall the button have?')))) {
      await walk.wrong('What it asks while it goes on working is not in the chat.')
    }
  },
  'has its plan approved': walk => approvePlan(walk, ['\x1b[Z'], /Yes, implement/),
  'sends others to look': sendOthers,
  'opens a menu for the chat': walk => openFromChat(walk, '/model'),
}
