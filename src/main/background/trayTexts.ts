/**
 * Holds the words of the panel's menu and of the notices about the application itself and failed
 * automations. DesktopPresence picks the language anew for each menu or notice and reads the same
 * keys from either, so both need every key. Spanish serves whenever the setting is not 'en'.
 */
export const trayTexts = {
  en: {
    show: 'Show LoomDesk',
    pauseAll: 'Pause all automations',
    resumeAll: 'Resume all automations',
    notPaused: 'Not all automations could be paused',
    notResumed: 'Not all automations could be resumed',
    quit: 'Quit LoomDesk',
    stillRunning: 'LoomDesk is still running',
    stillRunningBody: 'Your agents work on. The icon in the panel brings the window back.',
    automationFailed: 'Automation failed',
  },
  es: {
    show: 'Mostrar LoomDesk',
    pauseAll: 'Pausar todas las automatizaciones',
    resumeAll: 'Reanudar todas las automatizaciones',
    notPaused: 'No se han podido pausar todas las automatizaciones',
    notResumed: 'No se han podido reanudar todas las automatizaciones',
    quit: 'Salir de LoomDesk',
    stillRunning: 'LoomDesk sigue en marcha',
    stillRunningBody: 'Tus agentes siguen trabajando. El icono del panel vuelve a abrir la ventana.',
    automationFailed: 'Una automatización ha fallado',
  },
}
