export { openMainWindow } from './mainWindow.ts'
