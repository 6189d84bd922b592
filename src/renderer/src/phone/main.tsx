import { createRoot } from 'react-dom/client'

createRoot(document.getElementById('root')!).render(<p>The phone page isn't built yet.</p>)
