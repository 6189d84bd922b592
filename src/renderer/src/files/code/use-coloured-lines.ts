import { useEffect, useMemo, useState } from 'react'
import { type CodeLine, cutIntoLines, plainLines, type Runs } from '../../chat/markdown/colouring'
import type { FileLanguage } from './languages'

/** A longer line, as programs write them, stays plain: its thousands of words would take the page long to draw. */
const MAX_LINE_CHARS = 10_000

/** The lines of a file, at first without colours. */
export function useColouredLines(text: string, language: FileLanguage): readonly CodeLine[] {
  const [coloured, setColoured] = useState<{ text: string; runs: Runs } | null>(null)
  const plain = useMemo(() => plainLines(text), [text])
  useEffect(() => {
    if (language === 'text' || plain.some(([piece]) => (piece?.text.length ?? 0) > MAX_LINE_CHARS)) return
    const worker = new Worker(new URL('./colouring-worker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data: runs }: MessageEvent<Runs>) => {
      setColoured({ text, runs })
      worker.terminate()
    }
    worker.onerror = event => console.warn('[code] Could not colour', language, event.message)
    worker.postMessage({ text, language })
    return () => worker.terminate()
  }, [text, language, plain])
  return useMemo(
    () => (coloured?.text === text ? cutIntoLines(text, coloured.runs) : plain),
    [coloured, text, plain],
  )
}
