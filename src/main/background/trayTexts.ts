export const trayTexts = {
  en: {
    show: 'Show LoomDesk',
    quit: 'Quit LoomDesk',
    stillRunning: 'LoomDesk is still running',
    stillRunningBody: 'Your agents work on. The icon in the panel brings the window back.',
    automationFailed: 'Automation failed',
  },
  es: {
    show: 'Mostrar LoomDesk',
    quit: 'Salir de LoomDesk',
    stillRunning: 'LoomDesk sigue en marcha',
    stillRunningBody: 'Tus agentes siguen trabajando. El icono del panel vuelve a abrir la ventana.',
    automationFailed: 'Una automatización ha fallado',
  },
}
