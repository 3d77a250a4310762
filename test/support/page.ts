import { cleanup, configure } from '@testing-library/react'
import { afterEach } from 'vitest'
import { bridge } from './bridge.ts'

declare const history: { replaceState(state: null, title: '', address: string): void }

// What every test of the interface starts from: an empty page before a main process without answers. Tests render with
// `@testing-library/react`, act with `user-event`, find things by role and name as people do, and give `bridge.answer`
// what the main process shall say. components/ui/dialogs.test.tsx is an example.
afterEach(() => {
  cleanup()
  bridge.reset()
  localStorage.clear()
  // The interface finds its way back to where the person was.
  history.replaceState(null, '', '/')
})

// Pieces of the page are fetched when they are first shown, which takes a busy machine a while.
configure({ asyncUtilTimeout: 20_000 })
