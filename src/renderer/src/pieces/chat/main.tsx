/*
 * Mounts the sheet of chat pieces in the page's root element, which must already exist.
 */
import { createRoot } from 'react-dom/client'
import '../../design/base.css'
import { ChatPieces } from './chat-pieces'

createRoot(document.getElementById('root')!).render(<ChatPieces />)
