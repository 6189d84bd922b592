import { useEffect, useState } from 'react'

/** What a file holds, or why that can't be shown. */
export type ReadFile = { text: string } | { image: string } | { problem: string }

/** Null while it is read. */
export function useFile(path: string, kind: 'text' | 'image'): ReadFile | null {
  const [read, setRead] = useState<{ of: string; file: ReadFile } | null>(null)
  const of = `${kind} ${path}`
  useEffect(() => {
    let isWanted = true
    const reading = kind === 'image' ? readImage(path) : readText(path)
    reading
      .catch((error: Error) => ({ problem: error.message }))
      .then(file => isWanted && setRead({ of, file }))
    return () => {
      isWanted = false
    }
  }, [of, path, kind])
  return read?.of === of ? read.file : null
}

async function readText(path: string): Promise<ReadFile> {
  const answer = await window.api.readFileContent(path)
  return answer.success ? { text: answer.content } : { problem: answer.error || 'Failed to read file' }
}

async function readImage(path: string): Promise<ReadFile> {
  const answer = await window.api.readImageAsBase64(path)
  return answer.success
    ? { image: `data:${answer.mimeType};base64,${answer.data}` }
    : { problem: answer.error || 'Failed to read image' }
}
