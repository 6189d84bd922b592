import { useEffect } from 'react'
import { isAppPageTab } from '../../../../shared/organisation/page-tab-ids'
import { useWindow } from '../../model/model'
import { openAppPage } from '../../model/tabs/map-tab'
import { closePageTab, hidePageTab } from '../../model/tabs/page-tabs'
import { PluginTabPage } from '../../plugins/plugin-tab-page'
import { Boundary, FailedPlace } from '../../ui/boundary'
import { Page, type PageProps } from '../../ui/page/page'
import { showSessions } from '../show-sessions'
import { APP_PAGES } from './pages'

/** Asks for one of the application's pages, from wherever in the page. The detail holds its `id` and `title`. */
const OPEN_APP_PAGE_EVENT = 'orvane:open-app-page-tab'

/** Every open page. They stay as they are while others are in front, so their order must never change. */
export function OpenPages() {
  const tabs = useWindow(model => model.pageTabs)
  const activeId = useWindow(model => model.activePageId)
  useEffect(() => {
    const open = (event: Event) => {
      const { id, title } = ((event as CustomEvent<unknown>).detail ?? {}) as Record<string, unknown>
      if (typeof id === 'string' && isAppPageTab(id) && typeof title === 'string') openAppPage(id, title)
    }
    window.addEventListener(OPEN_APP_PAGE_EVENT, open)
    return () => window.removeEventListener(OPEN_APP_PAGE_EVENT, open)
  }, [])

  return tabs
    .map(({ pluginId }) => pluginId)
    .sort()
    .map(id => {
      const props: PageProps = {
        active: id === activeId,
        onClose: () => closePageTab(id),
        onBack: hidePageTab,
        onShowSessions: showSessions,
      }
      const page = APP_PAGES[id]
      const { title } = page ?? tabs.find(({ pluginId }) => pluginId === id)!
      return (
        <Boundary key={id} of={props.active} instead={<FailedPage title={title} {...props} />}>
          {page ? <page.Page {...props} /> : <PluginTabPage pluginId={id} title={title} {...props} />}
        </Boundary>
      )
    })
}

/** Its ways out are those of every page. */
const FailedPage = (props: PageProps & { title: string }) => (
  <Page {...props}>
    <FailedPlace title="This page can’t be shown" />
  </Page>
)
