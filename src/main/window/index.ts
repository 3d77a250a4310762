export { type MainWindow, openMainWindow } from './mainWindow.ts'
