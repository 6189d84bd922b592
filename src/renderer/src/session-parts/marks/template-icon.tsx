/*
 * Picks and draws the small picture of a session template. A logo comes first and is drawn as an
 * image; without one, the icon name is looked up in a fixed map.
 */
import { CodeXml, Database, GitBranch, type LucideIcon, Package, Play, SquareTerminal } from 'lucide-react'
import type { CustomTemplate } from '../../../../shared/records/workspaces'

const TEMPLATE_ICONS = new Map<string | undefined, LucideIcon>([
  ['code', CodeXml],
  ['play', Play],
  ['package', Package],
  ['git', GitBranch],
  ['database', Database],
  ['terminal', SquareTerminal],
])

/**
 * Takes undefined too, for templates without an icon: 'git' gives GitBranch, while undefined or an
 * unlisted name gives SquareTerminal.
 */
export function getTemplateIcon(name: string | undefined): LucideIcon {
  return TEMPLATE_ICONS.get(name) ?? SquareTerminal
}

interface TemplateIconProps {
  template: Pick<CustomTemplate, 'icon' | 'logo'>
  /** Of the logo; icons are always drawn at 12 px. */
  size?: number
}

export function TemplateIcon({ template, size = 12 }: TemplateIconProps) {
  if (template.logo) return <LogoPicture logo={template.logo} size={size} />
  const Icon = getTemplateIcon(template.icon)
  return <Icon size={12} aria-hidden />
}

export function LogoPicture({ logo, size, title }: { logo: string; size: number; title?: string }) {
  const style = { objectFit: 'contain', flex: 'none' } as const
  // The empty alt hides the picture from screen readers.
  return <img src={logo} alt="" title={title} width={size} height={size} draggable={false} style={style} />
}
