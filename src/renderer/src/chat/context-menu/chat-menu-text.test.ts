import { expect, test } from 'vitest'
import { addressIn } from './chat-menu-text'

test.each([
  ['http://x', 'http://x'],
  ['HTTPS://example.com/a?b', 'HTTPS://example.com/a?b'],
  ['www.example.com', 'https://www.example.com'],
  ['WWW.my-site.example.co.uk:80/path#there', 'https://WWW.my-site.example.co.uk:80/path#there'],
  ['www.com', null],
  ['www.example.c', null],
  ['example.com', null],
  ['see https://example.com', null],
  ['https://example.com now', null],
  ['ftp://example.com', null],
])('%s stands for %s', (text, address) => expect(addressIn(text)).toBe(address))
