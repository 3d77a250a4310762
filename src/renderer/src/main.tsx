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
createRoot(document.getElementById('root')!).render(<App />)
