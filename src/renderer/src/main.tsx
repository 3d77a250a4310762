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
// Drawn synchronously: the first answers are there already, so no loading state has to be shown.
flushSync(() => createRoot(document.getElementById('root')!).render(<App />))
