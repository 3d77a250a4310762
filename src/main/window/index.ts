export { resolveAppIconPath } from './appIcon.ts'
export { type MainWindow, openMainWindow } from './mainWindow.ts'
export { describeStartFailure } from './startFailure.ts'
