import { spawn } from 'node:child_process'

/**
 * Answers what the program prints once it has ended.
 * @param {string} program @param {string[]} args @param {string} input
 * @returns {Promise<string>}
 */
export function runHook(program, args, input) {
  return new Promise(resolve => {
    const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] })
    let output = ''
    child.stdout.on('data', chunk => {
      output += chunk
    })
    child.on('error', () => resolve(''))
    child.on('close', () => resolve(output))
    // It may end without reading all of it.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })
}
