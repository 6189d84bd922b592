// What is Codex's own in the walk.

import { until } from '../session.mjs'
import { approvePlan } from '../steps.mjs'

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
}
