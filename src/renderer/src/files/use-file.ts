import { useEffect, useEffectEvent, useState } from 'react'

/** What a file holds, or why that can't be shown. */
export type ReadFile = { text: string } | { image: string } | { problem: string }

const LOOK_MS = 1000

/** Tells each time that a file has changed, for as long as the window is in sight. Where that is refused, it is told again. */
export function useFileChanges(path: string, onChange: () => boolean): void {
  const changed = useEffectEvent(onChange)
  useEffect(() => {
    let seen: number | null = null
    const look = async () => {
      const time = document.hidden ? null : await window.api.getFileTime(path).catch(() => null)
      if (time === null || time === seen) return
      if (seen === null || changed()) seen = time
    }
    void look()
    const timer = setInterval(look, LOOK_MS)
    return () => clearInterval(timer)
  }, [path])
}

/** Null while it is read. With another version, it is read anew, and stays in sight meanwhile. */
export function useFile(path: string, kind: 'text' | 'image', version = 0): ReadFile | null {
  const [read, setRead] = useState<{ of: string; file: ReadFile } | null>(null)
  const of = `${kind} ${path}`
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version has another text
  useEffect(() => {
    let isWanted = true
    const reading = kind === 'image' ? readImage(path) : readText(path)
    reading
      .catch((error: Error) => ({ problem: error.message }))
      .then(file => isWanted && setRead({ of, file }))
    return () => {
      isWanted = false
    }
  }, [of, path, kind, version])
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
