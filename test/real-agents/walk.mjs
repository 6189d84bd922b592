// Walks through Orvane with one of the agents' programs, and says what Orvane misread: node walk.mjs claude
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { openPage, restart } from './orvane.mjs'
import { Session } from './session.mjs'
import { STEPS } from './steps.mjs'

/** A step that hangs takes no more than its own time, and the whole walk a few minutes. */
const STEP_SECONDS = 120
const WALK_SECONDS = 420

const [program, only] = process.argv.slice(2)
const { steps, ...facts } = await import(`./walks/${program}.mjs`)
const folder = join(process.env.HOME, `../walk-${program}`)
const wrongs = []

class Walk {
  constructor(page) {
    Object.assign(this, { page, program, ...facts })
  }

  /** The one that the steps share. */
  async session() {
    if (this.shared) return this.shared
    this.shared = await this.open()
    await this.shared.ask('POST', '/wait', { timeoutMs: 20_000 })
    return this.shared
  }

  async open(more) {
    const session = await Session.open(this.page, program, program, more)
    if (session.refusal !== null) await this.wrong(`Its first message didn't go: ${session.refusal}`, session)
    return session
  }

  /** The window, which is as high as the screen. */
  async resize(width) {
    const devtools = await this.page.createCDPSession()
    const { windowId } = await devtools.send('Browser.getWindowForTarget')
    await devtools.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left: 0, top: 0, width, height: 880 },
    })
    await devtools.detach()
  }

  /** Orvane itself. The sessions have another page then. */
  async restart() {
    await restart()
    this.page = await openPage()
    if (this.shared) this.shared.page = this.page
  }

  /** Something that Orvane got wrong, with the screen of this moment. */
  async wrong(sentence, session = this.shared) {
    const picture = `${folder}/${wrongs.length + 1}.png`
    wrongs.push({ sentence, picture })
    console.log(`  WRONG  ${sentence}`)
    execFileSync('scrot', ['-o', picture])
    const screen = await session?.screen().catch(({ message }) => message)
    writeFileSync(picture.replace('png', 'txt'), `${sentence}\n\n${screen}\n`)
  }
}

const within = (seconds, work) => {
  let timer
  const late = new Promise((_, reject) => {
    timer = setTimeout(() => reject(new Error(`it wasn't over after ${seconds} seconds`)), seconds * 1000)
  })
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}

mkdirSync(folder, { recursive: true })
const version = execFileSync(program, ['--version'], { encoding: 'utf8' }).trim()
console.log(`\n${program}, version ${/[\d.]+\d/.exec(version)?.[0] ?? version}`)
const walk = new Walk(await openPage())
const end = Date.now() + WALK_SECONDS * 1000
const left = []
for (const [name, step] of Object.entries({ ...STEPS, ...steps })) {
  if (only && !name.includes(only)) continue
  if (Date.now() > end) {
    left.push(name)
    continue
  }
  const began = Date.now()
  const before = wrongs.length
  try {
    await within(STEP_SECONDS, step(walk))
  } catch (error) {
    await walk.wrong(`${name}: ${error.message}`)
  }
  const took = ((Date.now() - began) / 1000).toFixed(1)
  console.log(`  ${wrongs.length === before ? 'right' : '     '}  ${name} (${took} s)`)
  // What a misread step leaves open would be in the way of the next one.
  if (wrongs.length > before && walk.shared) {
    await walk.shared.ask('DELETE').catch(() => {})
    walk.shared = null
  }
}

console.log(wrongs.length === 0 ? `\nOrvane read ${program} rightly.` : `\nOrvane misread ${program}:`)
for (const { sentence, picture } of wrongs) console.log(`- ${sentence}\n  ${picture}, as text beside it`)
if (left.length > 0) console.log(`There was no time left for: ${left.join(', ')}.`)
process.exit(wrongs.length + left.length > 0 ? 1 : 0)
