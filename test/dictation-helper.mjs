#!/usr/bin/env node
// Stands in for the speech helper of macOS: it says what ORVANE_TEST_SPEECH lists, then waits to be stopped.
// A word in angle brackets is something that it does: <crash>, <abort>, <deaf> (to SIGTERM), <error>, <final>.
import { writeFileSync } from 'node:fs'

const say = line => process.stdout.write(`${JSON.stringify(line)}\n`)
const [command, ...args] = process.argv.slice(2)

if (command === 'status') {
  console.log('warming up')
  say({ supported: true, onDevice: true, locale: 'en-GB', speech: 'authorized', mic: 'odd' })
  process.exit()
}

let words = ''
const finish = () => {
  say({ type: 'final', text: words })
  process.exit()
}
const acts = {
  '<crash>': () => process.kill(process.pid, 'SIGKILL'),
  '<abort>': () => process.exit(134),
  '<deaf>': () => process.on('SIGTERM', () => {}),
  '<error>': () => say({ type: 'error', code: 'mic_denied', message: 'Allow the microphone.' }),
  '<final>': finish,
}

const sound = args.indexOf('--audio-out')
if (sound >= 0) writeFileSync(args[sound + 1], 'sound')
const script = (process.env.ORVANE_TEST_SPEECH ?? 'hello|hello there').split('|')
if (script[0] in acts) acts[script.shift()]()
say({ type: 'listening', locale: 'en-GB' })
for (const line of script) {
  if (line in acts) acts[line]()
  else {
    words = line
    say({ type: 'partial', text: line })
  }
}
process.stdin.on('data', text => `${text}`.includes('stop') && finish())
