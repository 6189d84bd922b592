/*
 * Opens real terminal devices to check that closingLeftDevices closes the ones a start leaves
 * behind, and compares the number of open descriptors before and after.
 */
import { closeSync, fstatSync, openSync, readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { closingLeftDevices } from './left-devices'

/**
 * The listing's own descriptor is in both counts, so it cancels out.
 */
const open = () => readdirSync('/dev/fd').length
const device = () => openSync('/dev/ptmx', 'r+')

test('a terminal leaves nothing open but its own descriptor', () => {
  const before = open()
  for (let time = 0; time < 600; time++) {
    const others: number[] = []
    const { fd } = closingLeftDevices(() => {
      others.push(device())
      const own = device()
      // One is opened before and one after its own, so the order of opening cannot tell them
      // apart.
      others.push(device())
      return { fd: own }
    })
    expect(fstatSync(fd).isCharacterDevice()).toBe(true)
    for (const other of others) expect(() => fstatSync(other)).toThrow('EBADF')
    closeSync(fd)
  }
  expect(open()).toBe(before)
})

test('a terminal that fails to start leaves nothing open', () => {
  const before = open()
  const fail = () => {
    device()
    throw new Error('posix_spawnp failed.')
  }
  expect(() => closingLeftDevices(fail)).toThrow('posix_spawnp failed.')
  expect(open()).toBe(before)
})
