// What is Claude Code's own in the walk.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { until } from '../session.mjs'
import { approvePlan, checkArrival, openFromChat, sendOthers } from '../steps.mjs'

export const newConversation = ['/clear', '\r']

export const panels = {
  '/config': ['/config', '\r'],
  '/resume': ['/resume', '\r'],
  '/usage': ['/usage', '\r'],
  '/memory': ['/memory', '\r'],
  '/hooks': ['/hooks', '\r'],
  '/tasks': ['/tasks', '\r'],
  '/model': ['/model', '\r'],
  '/permissions': ['/permissions', '\r'],
  '/btw': ['/btw what is this', '\r'],
  'the transcript (Ctrl+O)': ['\x0f'],
}

/** In both of its renderers; which one it takes by itself has changed. */
export const day = {
  sessions: [
    { letter: 'A', command: `claude --settings '{"tui":"default"}'` },
    { letter: 'B', command: `claude --settings '{"tui":"fullscreen"}'` },
    {
      letter: 'C',
      folder: 'other',
      command: `claude --settings '{"editorMode":"vim","tui":"default"}'`,
      keysBefore: screen => (screen.includes('-- INSERT --') ? [] : ['i']),
    },
  ],
  work: ['agents'],
  commands: ['/clear', '/compact'],
  readsFiles: true,
  questions: {
    'choice: 4': ['Which colour shall the button have?', 'Blue', 'Green', 'Nobody misses it', 'Grey 4'],
    'script: 16': Array.from({ length: 16 }, (_, n) => `touch part-${n + 1}`),
    choices: ['Tick the pages that get it.', 'Start', 'Cart', 'Where they ask'],
    questions: ['Which colour shall the button have?', 'Tick the pages that get it.', 'Red', 'Help'],
  },
}

const STATES = { busy: 'working', waiting: 'waiting' }

/** What each running one says that it does, and since when, by its session in Orvane. */
export function ownStates() {
  const folder = `${process.env.HOME}/.claude/sessions`
  const files = existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith('.json')) : []
  return files.flatMap(file => {
    try {
      const { pid, status, statusUpdatedAt: at } = JSON.parse(readFileSync(`${folder}/${file}`, 'utf8'))
      const [, id] = /ORVANE_SESSION_ID=([^\0]+)/.exec(readFileSync(`/proc/${pid}/environ`, 'utf8')) ?? []
      return status ? [{ id, at, state: STATES[status] ?? 'idle' }] : []
    } catch {
      // It is being written, or its program has ended.
      return []
    }
  })
}

export const steps = {
  'has its plan approved': walk => approvePlan(walk, ['\x1b[Z', '\x1b[Z'], /Yes,.* manually/),

  'sends others to look': sendOthers,
  'opens a menu for the chat': walk => openFromChat(walk, '/model'),

  'hears words, not commands, in vim mode': async walk => {
    const file = `${process.env.HOME}/.claude.json`
    const change = more =>
      writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...more }))
    change({ editorMode: 'vim' })
    try {
      const session = await walk.open({ prompt: 'Hello' })
      await session.settled()
      for (const keys of [[], ['\x1b']]) {
        await session.press(...keys)
        const text = `delete this word ${keys.length}`
        const refusal = await session.tell(text)
        await checkArrival(walk, session, { text, refusal, where: 'In vim mode' })
      }
      await session.ask('DELETE')
    } finally {
      change({ editorMode: 'normal' })
    }
  },

  'stays where it is when ← is pressed': async walk => {
    const session = await walk.open({ prompt: 'Hello' })
    await session.settled()
    await session.press('\x1b[D')
    await session.settled()
    const text = 'After the arrow key'
    const refusal = await session.tell(text)
    await checkArrival(walk, session, { text, refusal, where: 'After ←' })
    if (!(await until(async () => JSON.stringify(await session.turns()).includes(text)))) {
      await walk.wrong('After ← in an empty box, its conversation goes on without the session.', session)
    }
    await session.ask('DELETE')
  },
}
