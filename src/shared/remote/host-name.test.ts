/*
 * Checks which ssh addresses are read or refused, and that a label keeps the host alone.
 */
import { expect, test } from 'vitest'
import { parseSshUri, remoteHostLabel } from './host-name'

// A user may have 64 characters, so 65 fail; ports run from 1 to 65535 without leading zeros.
test.each([
  ['ssh://me@build.example:2222', { user: 'me', host: 'build.example', port: 2222 }],
  ['ssh://build:22', { host: 'build', port: 22 }],
  ['ssh://build', null],
  ['ssh://build:0', null],
  ['ssh://build:022', null],
  ['ssh://build:65536', null],
  ['ssh://-oProxyCommand=x:22', null],
  [`ssh://${'u'.repeat(65)}@build:22`, null],
  ['ssh://build:22/path', null],
])('reads %s', (text, uri) => {
  expect(parseSshUri(text)).toEqual(uri)
})

test.each([
  ['build', 'build'],
  ['me@build', 'build'],
  ['ssh://me@build:22', 'build'],
])('labels %s', (host, label) => {
  expect(remoteHostLabel(host)).toBe(label)
})
