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
