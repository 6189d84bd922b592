import { useEffect, useRef, useState } from 'react'
import { create } from 'zustand'
import type { CustomTemplate } from '../../../shared/records/workspaces'

type Logos = Readonly<Record<string, string>>

/** The logos of the saved templates, by the template's id, for the rows of sessions started from them. */
const useLogos = create<Logos>(() => ({}))

/** Draws the rows again only when a logo changed. */
function publishTemplateLogos(templates: readonly CustomTemplate[]): void {
  const logos: Logos = Object.fromEntries(templates.flatMap(({ id, logo }) => (logo ? [[id, logo]] : [])))
  const before = useLogos.getState()
  const ids = Object.keys(logos)
  const isSame = ids.length === Object.keys(before).length && ids.every(id => logos[id] === before[id])
  if (!isSame) useLogos.setState(logos, true)
}

export function useTemplateLogo(templateId: string | undefined): string | undefined {
  return useLogos(logos => (templateId ? logos[templateId] : undefined))
}

/** The saved templates, read again each time the settings close, where they are edited. */
export function useTemplates(settingsOpen: boolean): readonly CustomTemplate[] {
  const [templates, setTemplates] = useState<readonly CustomTemplate[]>([])
  const isFirst = useRef(true)
  useEffect(() => {
    if (settingsOpen && !isFirst.current) return
    const failure = isFirst.current ? 'Failed to load templates:' : 'Failed to reload templates:'
    isFirst.current = false
    window.api
      .getTemplates()
      .then(templates => {
        setTemplates(templates)
        publishTemplateLogos(templates)
      })
      .catch(error => console.error(failure, error))
  }, [settingsOpen])
  return templates
}
