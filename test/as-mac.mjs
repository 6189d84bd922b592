/**
 * Loaded before a program on Linux, it has the rules of macOS hold there: for the program, for those that it starts, and for the
 * windows' pages.
 */
import { ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import Module, { syncBuiltinESMExports } from 'node:module'

Object.defineProperty(process, 'platform', { value: 'darwin' })

// Packages with native parts have those of this machine only.
const { _resolveFilename: resolve } = Module
Module._resolveFilename = function (name, ...options) {
  const own = name.replace(/darwin-(x64|arm64)/, 'linux-$1')
  if (own === name) return resolve.call(this, name, ...options)
  try {
    return resolve.call(this, own, ...options)
  } catch {
    return resolve.call(this, own.replace(/linux-\w+/, '$&-gnu'), ...options)
  }
}

/** macOS brings a bash that knows no marks around pastes, among others. */
const { ORVANE_TEST_OLD_BASH: oldBash } = process.env
const onMac = file => {
  if (file === '/usr/sbin/lsof') return 'lsof'
  return oldBash && /^(?:(?:\/usr)?\/bin\/)?bash$/.test(file) ? oldBash : file
}

// Terminals are asked for the program in front with a word less there.
const loadNative = Module._extensions['.node']
Module._extensions['.node'] = function (module, ...rest) {
  loadNative.call(this, module, ...rest)
  const { fork, process: inFront } = module.exports
  if (!fork || !inFront) return
  module.exports.fork = (file, ...options) => fork(onMac(file), ...options)
  module.exports.process = descriptor => inFront(descriptor, '')
}

const { spawn } = ChildProcess.prototype
ChildProcess.prototype.spawn = function (options) {
  return spawn.call(this, { ...options, file: onMac(options.file) })
}

// macOS takes away at once what ended without its parent. Here, such a process may still be listed for a while.
const { kill } = process
process.kill = (pid, signal) => {
  if (signal === 0 && /\) Z/.test(statOf(pid)))
    throw Object.assign(new Error('kill ESRCH'), { code: 'ESRCH' })
  return kill.call(process, pid, signal)
}
function statOf(pid) {
  try {
    return fs.readFileSync(`/proc/${pid}/stat`, 'latin1')
  } catch {
    return ''
  }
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
