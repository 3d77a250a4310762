export { openMainWindow, type MainWindowNeeds } from './mainWindow.ts'
