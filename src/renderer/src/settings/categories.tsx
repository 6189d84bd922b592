import { Bot, Keyboard, type LucideIcon, MessageSquare, PanelLeft, Settings, Smartphone } from 'lucide-react'
import type { ComponentType } from 'react'
import { AgentsSection } from './agents/agents-section'
import { ChatViewSettings } from './chat/chat-section'
import { GeneralSection } from './general-section'
import { KeyboardSection } from './keyboard/keyboard-section'
import { PhoneSection } from './phone/phone-section'
import type { SectionProps } from './section'
import { SidebarSection } from './sidebar-section'

interface Category {
  id: string
  label: string
  Icon: LucideIcon
  Section: ComponentType<SectionProps>
}

/** The pages of the settings. A new one is listed here. */
export const CATEGORY_GROUPS: readonly { label: string; categories: readonly Category[] }[] = [
  {
    label: 'App',
    categories: [
      { id: 'general', label: 'General', Icon: Settings, Section: GeneralSection },
      { id: 'keyboard', label: 'Keyboard', Icon: Keyboard, Section: KeyboardSection },
      { id: 'sidebar', label: 'Sidebar', Icon: PanelLeft, Section: SidebarSection },
    ],
  },
  {
    label: 'Sessions',
    categories: [
      { id: 'chat', label: 'Chat', Icon: MessageSquare, Section: ChatViewSettings },
      { id: 'agents', label: 'Agents', Icon: Bot, Section: AgentsSection },
    ],
  },
  {
    label: 'Connections',
    categories: [{ id: 'phone', label: 'Phone', Icon: Smartphone, Section: PhoneSection }],
  },
]

const CATEGORIES = CATEGORY_GROUPS.flatMap(group => group.categories)

export const findCategory = (id: string) => CATEGORIES.find(category => category.id === id) ?? CATEGORIES[0]!
