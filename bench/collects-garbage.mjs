import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

// Node.js shows this function only to programs that were started with the flag.
setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc')
process.on('SIGUSR2', () => collectGarbage())
