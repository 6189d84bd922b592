/*
 * Checks both sides of the cleaning: what npm put into the environment goes, and what the person
 * set stays.
 */
import { expect, test } from 'vitest'
import { withoutNpm } from './own-environment.mjs'

const npm = { npm_lifecycle_event: 'start', npm_config_cache: '/c', INIT_CWD: '/', NODE: '/node', COLOR: '0' }
/**
 * Ends in a colon, so that a person's own PATH can follow directly.
 */
const npmPath = '/p/node_modules/.bin:/node_modules/.bin:/npm/node-gyp-bin:'
test.each([
  ['what npm adds', { ...npm, EDITOR: 'vi', PATH: `${npmPath}/bin` }, { PATH: '/bin' }],
  [
    'an editor that npm took from VISUAL',
    { ...npm, EDITOR: 'code', VISUAL: 'code', PATH: '/bin' },
    { VISUAL: 'code', PATH: '/bin' },
  ],
])('shells do not get %s', (_, env, own) => expect(withoutNpm(env)).toEqual(own))

test('shells get what is the person’s own', () => {
  // Only the leading run of npm's folders is cut, so this node_modules/.bin behind /bin stays.
  // NPM_TOKEN stays because the names are matched by case.
  const own = { EDITOR: 'nano', PATH: '/bin:/mine/node_modules/.bin', NPM_TOKEN: 'x' }
  expect(withoutNpm({ ...npm, ...own, PATH: npmPath + own.PATH })).toEqual(own)
  // Without npm_lifecycle_event, even values that look like npm's are kept.
  const direct = { EDITOR: 'vi', NODE: '/my/node' }
  expect(withoutNpm(direct)).toEqual(direct)
})
