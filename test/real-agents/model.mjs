// Plays the models of the programs that it is started with: node model.mjs <port> <folder for its log> claude codex …
// answers.mjs has what they say, programs/ how each program hears and says it. The log has a line for each request; the latest of
// each program's requests stands beside it, and so does the latest for a small job beside the conversation, such as a title.
// said.jsonl has what people said, word by word, and turns.jsonl when each answer began and ended. A message with a mark, such as
// "(A-17)", is in marked.jsonl once for each conversation that has it, or more often if it is there twice.
import { appendFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { ANSWERS, say } from './answers.mjs'

const [port, folder, ...names] = process.argv.slice(2)
const programs = await Promise.all(
  names.map(async name => ({ name, ...(await import(`./programs/${name}.mjs`)) })),
)

class Broken extends Error {}

/** The text in the pieces and at the pace in which the model types it. */
async function* typed({ text, seconds = 0, after = 0, breaks }) {
  const pieces = text.match(/.{1,30}/gs) ?? []
  await sleep(after * 1000)
  for (const piece of pieces) {
    yield piece
    await sleep((seconds * 1000) / pieces.length)
  }
  if (breaks) throw new Broken()
}

/** `said` is the person's last message, `steps` how often the model has spoken since. */
function answer({ said, steps, job }, program) {
  if (job) return [say(job)]
  const answers = { ...ANSWERS, ...program.answers }
  const word = said
    .toLowerCase()
    .split(/[^a-z]+/)
    .find(word => Object.hasOwn(answers, word))
  if (!word) return [say(`You said: ${said.slice(0, 300)}`)]
  const rest = new RegExp(`\\b${word}:[ \\t]*(.*)`, 'i').exec(said)?.[1].trim() ?? ''
  const script = answers[word](rest)
  const parts = script[Math.min(steps, script.length - 1)]
  const missing = parts.find(({ tool }) => tool && !program.tools[tool])
  return missing ? [say(`${program.name} has no tool for "${missing.tool}".`)] : parts
}

/** How often each conversation had each marked message, when last looked. */
const marked = new Map()

/** Those that are new in this request, or there once more. */
function newMarks(program, body) {
  const conversation = program.conversationOf(body)
  const now = new Map()
  for (const text of program.words(body))
    for (const [, mark] of text.matchAll(/\(([A-Z]-\d+)\)/g)) now.set(mark, [...(now.get(mark) ?? []), text])
  return [...now].flatMap(([mark, texts]) => {
    const key = `${conversation} ${mark}`
    if ((marked.get(key) ?? 0) >= texts.length) return []
    marked.set(key, texts.length)
    return [{ at: Date.now(), mark, conversation, times: texts.length, text: texts.at(-1) }]
  })
}

async function respond(request, response) {
  const chunks = await request.toArray()
  const path = new URL(request.url, 'http://model').pathname
  const program = programs.find(one => one.path === path)
  const note = text =>
    appendFileSync(
      `${folder}/requests.log`,
      `${new Date().toISOString().slice(11, 23)} ${program?.name ?? path} ${text}\n`,
    )
  const json = (status, value) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
  if (path.endsWith('/count_tokens'))
    return json(200, { input_tokens: Math.round(chunks.reduce((sum, { length }) => sum + length, 0) / 4) })
  if (!program) {
    note('not found')
    return json(404, { error: { type: 'not_found_error', message: 'Not found' } })
  }

  const body = JSON.parse(Buffer.concat(chunks))
  const heard = program.hear(body)
  writeFileSync(`${folder}/${program.name}${heard.job ? '-job' : ''}.json`, JSON.stringify(body, null, 1))
  const { said, steps, job } = heard
  const log = (file, line) => appendFileSync(`${folder}/${file}.jsonl`, `${JSON.stringify(line)}\n`)
  if (!job) {
    log('said', { program: program.name, said, steps })
    for (const one of newMarks(program, body)) log('marked', one)
  }
  const parts = answer(heard, program)
  const turn = { conversation: program.conversationOf(body), said, from: Date.now() }
  const about = {
    uses: parts.flatMap(({ tool }) => tool ?? []),
    texts: parts.flatMap(({ text }) => text ?? []),
    results: program.results?.(body),
  }
  if (!job)
    response.once('close', () =>
      log('turns', { ...turn, to: Date.now(), isWhole: response.writableFinished, ...about }),
    )
  note(
    `${body.model} ${heard.job ? 'a small job' : `step ${heard.steps + 1} of ${JSON.stringify(heard.said.slice(0, 100))}`}`,
  )
  const [{ error, type, message }] = parts
  if (error) return json(error, { type: 'error', error: { type, message } })

  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for await (const event of program.speak(
    parts.map(part => (part.text ? { ...part, pieces: typed(part) } : part)),
    body,
  )) {
    if (response.destroyed) return note('stopped by the program')
    response.write(
      `${event.type ? `event: ${event.type}\n` : ''}data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`,
    )
  }
  response.end()
}

createServer((request, response) => {
  respond(request, response).catch(error => {
    if (!(error instanceof Broken)) console.error(error)
    response.destroy()
  })
}).listen(port, '127.0.0.1')
