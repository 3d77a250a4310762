import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './App.tsx'
import {
  applyAppearance,
  installDoubleClickGuard,
  installFocusSourceTracking,
  installSelectAll,
} from './components/ui/index.ts'
import './styles/index.css'

installFocusSourceTracking()
installDoubleClickGuard()
installSelectAll()
applyAppearance()
// At once: the answers that the window begins with are there, and need no picture of a window that waits.
flushSync(() => createRoot(document.getElementById('root')!).render(<App />))
