// What goes wrong on a real day: Orvane is quit or dies at any moment, sessions are closed, people go from one conversation to
// another. Each function takes the day, as day.mjs has it.
import { spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { openPage, restart } from '../orvane.mjs'

const oneOf = list => list[Math.floor(Math.random() * list.length)]

/** Orvane ends, sometimes again while it starts, and each session must go on with its own conversation. */
async function startAgain({ desk, sessions, log, unclearForAll, checkConversations }, dies) {
  const span = { from: Date.now() - 2000 }
  unclearForAll.push(span)
  desk.isUp = false
  if (dies) desk.diedAt = Date.now()
  for (let more = Math.random() < 0.3 ? 2 : 1; more > 0; more--) {
    log(dies ? 'Orvane dies' : 'Orvane is quit')
    await restart({ dies })
    if (more > 1) await sleep(Math.random() * 8000)
  }
  desk.page = await openPage()
  for (const session of sessions) {
    session.page = desk.page
    await session.ask('POST', '/focus')
  }
  await sleep(10_000)
  await checkConversations()
  span.to = Date.now()
  desk.isUp = true
  log('Orvane is back')
}

/** Orvane ends around the moment in which somebody presses Send. The text must arrive, or stand in the message box again. */
async function endWhileSending(day, dies) {
  const session = oneOf(day.sessions)
  const box = `[data-session-id="${session.id}"] [data-testid="chat-composer"]`
  const message = await day.withHands(session, async () => {
    await session.showChat()
    return day.tell(session, 'window', 'sent while Orvane ends', async text => {
      const { keyboard } = day.desk.page
      await day.desk.page.focus(box)
      // What was left there the last time must not go along.
      await keyboard.down('Control')
      await keyboard.press('a')
      await keyboard.up('Control')
      await keyboard.sendCharacter(text)
      await sleep(500)
      await day.desk.page.click(`[data-session-id="${session.id}"] [aria-label="Send"]`)
      return null
    })
  })
  await sleep(Math.random() * 1200)
  await startAgain(day, dies)
  await session.showChat()
  const left = await day.desk.page.$eval(box, ({ value }) => value)
  day.log(message.mark, 'left in its box:', JSON.stringify(left))
  if (left.includes(message.mark)) message.refusal = 'It stands in its box again.'
  await session.showTerminal()
}

async function closeOne({ sessions, log, forget, open }) {
  const session = oneOf(sessions)
  log(session.letter, 'is closed, and begins anew')
  session.isOver = true
  session.closedAt = Date.now()
  await session.ask('DELETE')
  forget(session)
  await open(session)
}

export async function disturb(day) {
  while (Date.now() < day.end - 45_000) {
    await sleep(10_000 + Math.random() * 40_000)
    const dies = Math.random() < 0.5
    await oneOf([startAgain, endWhileSending, closeOne])(day, dies).catch(error =>
      day.log('disturbing:', error.message),
    )
  }
}

/** The same program in a terminal that isn't Orvane's, which must notice nothing of all this. */
export class Outsider {
  constructor(program, folder) {
    this.letter = 'Z'
    const command = `stty cols 100 rows 30; exec ${program}`
    this.terminal = spawn('script', ['-qfc', command, '/dev/null'], {
      cwd: folder,
      stdio: ['pipe', 'ignore', 'inherit'],
    })
  }

  async type(text) {
    this.terminal.stdin.write(`\x1b[200~${text}\x1b[201~`)
    await sleep(1000)
    this.terminal.stdin.write('\r')
    return this.terminal.exitCode === null ? null : 'It has ended.'
  }
}

/** What sessions left running of the program, but for what these share. */
export function leftProcesses(program, shared = /^$/) {
  return readdirSync('/proc').flatMap(pid => {
    try {
      const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
      const isLeft = line.includes(program) && !shared.test(line)
      return isLeft && readFileSync(`/proc/${pid}/environ`, 'utf8').includes('ORVANE_SESSION_ID=') ? line : []
    } catch {
      // No process, or one that has just ended.
      return []
    }
  })
}
