import { createRoot } from 'react-dom/client'
import { buildPageApi } from '../../bridge/page/page-api'
import './design/base.css'
import { App } from './window/app'
import { startWindow } from './window/start-up'

Object.assign(window, { api: buildPageApi(window.orvanePlatform!) })

createRoot(document.getElementById('root')!).render(<App />)
void startWindow()
