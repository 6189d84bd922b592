import { createRoot } from 'react-dom/client'
import { keepDraftsInPage } from '../ui/drafts'
import { registerWorker } from './alerts/push'
import { Mac } from './app/mac'
import { PhoneApp } from './app/phone-app'
import { installViewportFix } from './app/viewport'
import { getMe, getSessions } from './requests/client'
import '../design/base.css'
import './phone.css'

installViewportFix()
registerWorker()
keepDraftsInPage()

createRoot(document.getElementById('root')!).render(<PhoneApp mac={new Mac({ getMe, getSessions })} />)
