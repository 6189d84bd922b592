// Plain JavaScript, because the set-up scripts use it before anything is built.
import { lstatSync, mkdirSync, mkdtempSync } from 'node:fs'

export function isOwnFolder(path) {
  try {
    mkdirSync(path, { mode: 0o700 })
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  const status = lstatSync(path)
  return status.isDirectory() && status.uid === process.getuid?.() && (status.mode & 0o077) === 0
}

export function ownFolder(path) {
  return isOwnFolder(path) ? path : mkdtempSync(`${path}-`)
}
