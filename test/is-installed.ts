import { spawnSync } from 'node:child_process'

export const isInstalled = (program: string) => spawnSync(program, ['--version']).error === undefined
