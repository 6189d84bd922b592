/*
 * Pins down which ways of naming a GitHub repository are understood, and which are refused with
 * null.
 */
import { expect, test } from 'vitest'
import { parseGithubSpec } from './github-spec'

// After `tree/` the whole rest is the ref, slashes included; after `blob/` the file's path isn't
// part of it. Pages such as issues give no ref.
test.each([
  ['Owner/repo', 'Owner/repo', null],
  [' github:owner/repo.git ', 'owner/repo', null],
  ['owner/repo@v1', 'owner/repo', 'v1'],
  ['owner/repo.git@feature/x', 'owner/repo', 'feature/x'],
  ['github.com/owner/repo', 'owner/repo', null],
  ['https://www.GitHub.com/owner/repo.git/?tab=readme#top', 'owner/repo', null],
  ['https://github.com/owner/repo/tree/feature/x', 'owner/repo', 'feature/x'],
  ['https://github.com/owner/repo/blob/main/README.md', 'owner/repo', 'main'],
  ['https://github.com/owner/repo/releases/tag/v2', 'owner/repo', 'v2'],
  ['https://github.com/owner/repo/issues/3', 'owner/repo', null],
  ['git@github.com:owner/repo.git', 'owner/repo', null],
  ['ssh://git@github.com/owner/repo', 'owner/repo', null],
])('%s names %s at %s', (text, repo, ref) => {
  expect(parseGithubSpec(text)).toEqual({ repo, ref })
})

// `..git` is refused too, as only a dot is left without its ending. Refs have to be valid in Git
// and not start with a dash, and the host has to match as a whole.
test.each([
  'owner',
  'owner/repo/extra',
  '-owner/repo',
  'owner/..',
  'owner/..git',
  'owner/repo@',
  'owner/repo@--upload-pack=x',
  'owner/repo@a..b',
  'owner/repo@a.lock',
  'owner/repo@a/',
  'https://github.com/owner',
  'https://example.com/owner/repo',
  'https://github.com.example.com/owner/repo',
  7,
])('%s names no repository', text => {
  expect(parseGithubSpec(text)).toBeNull()
})
