/*
 * Draws the tab of a page, either one of the app's own or a plugin's, and ties its presses to
 * opening and closing that page.
 */
import type { ComponentProps } from 'react'
import { isAppPageTab } from '../../../../shared/organisation/page-tab-ids'
import { closePageTab, openPageTab } from '../../model/tabs/page-tabs'
import { Tab } from '../../ui/tab'
import { pageIcon, pageTooltip } from '../pages/pages'
import { tabPresses } from './tab-presses'

/**
 * The title is the tab's content, so children can't be passed.
 */
interface PageTabProps extends Omit<ComponentProps<'div'>, 'id' | 'children'> {
  id: string
  title: string
  isActive: boolean
}

export function PageTab({ id, title, isActive, ...props }: PageTabProps) {
  const Icon = pageIcon(id)
  const close = () => closePageTab(id)
  // The order of the spreads matters: the caller's props come first, so that what is set here wins
  // over them, and the handlers of tabPresses come last.
  return (
    <Tab
      {...props}
      id={id}
      data-page-tab={id}
      isActive={isActive}
      isPlugin={!isAppPageTab(id)}
      mark={<Icon size={14} />}
      title={pageTooltip(id, title)}
      closeTitle={isAppPageTab(id) ? 'Close tab' : 'Close tab (the plugin keeps running)'}
      onClose={close}
      {...tabPresses(() => openPageTab(id, title), close)}
    >
      {title}
    </Tab>
  )
}
