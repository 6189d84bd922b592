import type { Checklist } from '../../../shared/organisation/checklists'

/** Hands a checklist to an agent, with how it checks items off. */
export function checklistForAgent({ id, title, due, items }: Checklist, projectName?: string): string {
  const about = [projectName && `Project: ${projectName}`, due && `Due: ${due}`].filter(Boolean)
  return [
    `Checklist "${title}" (id ${id})`,
    ...(about.length > 0 ? [about.join(' · ')] : []),
    '',
    ...items.map(({ text, doneAt }, index) => `${index + 1}. [${doneAt ? 'x' : ' '}] ${text}`),
    '',
    `Work through the open items. When one is done, check it off with the Orvane MCP tool checklist_check (checklist: "${id}", item: its number).`,
  ].join('\n')
}
