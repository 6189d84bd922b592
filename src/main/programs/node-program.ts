import { existsSync } from 'node:fs'

/** Runs JavaScript. The program that Orvane itself runs in may be gone: package managers remove it with each update. */
export const nodeProgram = () => (existsSync(process.execPath) ? process.execPath : 'node')
