/*
 * Draws the sheet of pieces into the page's root element.
 */
import { createRoot } from 'react-dom/client'
import '../design/base.css'
import { Pieces } from './pieces'

createRoot(document.getElementById('root')!).render(<Pieces />)
