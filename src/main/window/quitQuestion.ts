import type { ShellQuestion } from '@loomdesk/desktop-shell'

/** Whether the application only quits, or starts again at once. */
export type Ending = 'quit' | 'restart'

/** Asked before the application ends with agents at work: in English for the language "en", else in Spanish. */
export function buildQuitQuestion(busySessions: number, language: unknown, ending: Ending): ShellQuestion {
  const { refuse, ...endings } = language === 'en' ? en : es
  const { describe, ...texts } = endings[ending]
  // Enter and Escape both keep the agents running.
  return { ...texts, refuse, message: describe(busySessions), preselected: 'refuse' }
}

const en = {
  quit: {
    title: 'Quit LoomDesk?',
    describe: (count: number) =>
      `Agents are still working in ${count === 1 ? 'a conversation' : `${count} conversations`}. They stop when you quit.`,
    accept: 'Quit',
  },
  restart: {
    title: 'Restart LoomDesk?',
    describe: (count: number) =>
      `Agents are still working in ${count === 1 ? 'a conversation' : `${count} conversations`}. They stop when LoomDesk restarts.`,
    accept: 'Restart',
  },
  refuse: 'Cancel',
}

const es: typeof en = {
  quit: {
    title: '¿Salir de LoomDesk?',
    describe: (count) =>
      `Hay agentes trabajando en ${count === 1 ? 'una conversación' : `${count} conversaciones`}. Se detendrán si sales.`,
    accept: 'Salir',
  },
  restart: {
    title: '¿Reiniciar LoomDesk?',
    describe: (count) =>
      `Hay agentes trabajando en ${count === 1 ? 'una conversación' : `${count} conversaciones`}. Se detendrán si reinicias.`,
    accept: 'Reiniciar',
  },
  refuse: 'Cancelar',
}
