import { useEffect, useState } from 'react'
import { setPagePeek } from '../../model/tabs/page-tabs'

/** The session shown beside a page, for as long as the page is in front and has it. */
export function usePeekedSession(pageId: string, active: boolean, has: (sessionId: string) => boolean) {
  const [peekedId, setPeekedId] = useState<string | null>(null)
  if (peekedId !== null && (!active || !has(peekedId))) setPeekedId(null)
  useEffect(() => {
    setPagePeek(pageId, peekedId)
    return () => setPagePeek(pageId, null)
  }, [pageId, peekedId])
  return [peekedId, setPeekedId] as const
}
