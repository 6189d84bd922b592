/**
 * Loaded before a program on Linux, it has the rules of macOS hold there: for the program, for those that it starts, and for the
 * windows' pages.
 */
import { ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import { createRequire, syncBuiltinESMExports } from 'node:module'

const RIPGREP = `@vscode/ripgrep-${process.platform}-${process.arch}/bin/rg`
Object.defineProperty(process, 'platform', { value: 'darwin' })

/** Where this machine has what a Mac has elsewhere. */
const PROGRAMS = { '/usr/sbin/lsof': 'lsof', rg: createRequire(import.meta.url).resolve(RIPGREP) }
const { spawn } = ChildProcess.prototype
ChildProcess.prototype.spawn = function (options) {
  return spawn.call(this, { ...options, file: PROGRAMS[options.file] ?? options.file })
}

// The pages ask the browser, which can't be told otherwise. This script is in each of them before their own code.
const PAGE_SCRIPT = /\/platform\/channel\.js$/
const AS_MAC = `Object.defineProperty(Navigator.prototype, 'platform', { value: 'MacIntel' });\n`
const { readFileSync } = fs
fs.readFileSync = (file, ...options) => {
  const content = readFileSync(file, ...options)
  return PAGE_SCRIPT.test(String(file)) ? AS_MAC + content : content
}
syncBuiltinESMExports()
