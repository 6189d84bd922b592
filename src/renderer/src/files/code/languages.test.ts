/*
 * Checks the language chosen for a path, and that lowlight's common set knows the sampled names.
 */
import { common, createLowlight } from 'lowlight'
import { expect, test } from 'vitest'
import { getLanguageFromPath } from './languages'

test.each([
  ['/a/Dockerfile', 'docker'],
  ['/a/Makefile', 'makefile'],
  ['/a/.env.local', 'bash'],
  ['/a/.gitignore', 'git'],
  ['/a.ts/README', 'text'],
  ['/a/b.TSX', 'tsx'],
])('%s is coloured as %s', (path, language) => {
  expect(getLanguageFromPath(path)).toBe(language)
})

// Names that colouring-worker.ts translates or registers itself, such as tsx and powershell, are
// left out of the sample.
test('most languages bear the names of their grammars', () => {
  const { registered } = createLowlight(common)
  const paths =
    'a.mjs a.ts a.css a.less a.json a.yml a.md a.py a.rb a.go a.rs a.java a.kt a.swift a.h a.cpp a.cs a.php a.sql a.gql a.xml'
  for (const path of paths.split(' ')) expect(registered(getLanguageFromPath(path)), path).toBe(true)
})
