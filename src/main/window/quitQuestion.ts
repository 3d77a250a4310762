import type { ShellQuestion } from '@loomdesk/desktop-shell'

/** Whether the application only quits, or starts again at once. */
export type Ending = 'quit' | 'restart'

/** Asked before the application ends with agents at work: in English for the language "en", else in Spanish. */
export function buildQuitQuestion(workingAgents: number, language: unknown, ending: Ending): ShellQuestion {
  const { refuse, ...endings } = language === 'en' ? en : es
  const { describe, ...texts } = endings[ending]
  // Whoever just presses Enter or Escape loses no work.
  return { ...texts, refuse, message: describe(workingAgents), preselected: 'refuse' }
}

const en = {
  quit: {
    title: 'Quit LoomDesk?',
    describe: (count: number) =>
      count === 1
        ? 'An agent is still working. It stops when you quit.'
        : `${count} agents are still working. They stop when you quit.`,
    accept: 'Quit',
  },
  restart: {
    title: 'Restart LoomDesk?',
    describe: (count: number) =>
      count === 1
        ? 'An agent is still working. It stops when LoomDesk restarts.'
        : `${count} agents are still working. They stop when LoomDesk restarts.`,
    accept: 'Restart',
  },
  refuse: 'Cancel',
}

const es: typeof en = {
  quit: {
    title: '¿Salir de LoomDesk?',
    describe: (count) =>
      count === 1
        ? 'Hay un agente trabajando. Se detendrá si sales.'
        : `Hay ${count} agentes trabajando. Se detendrán si sales.`,
    accept: 'Salir',
  },
  restart: {
    title: '¿Reiniciar LoomDesk?',
    describe: (count) =>
      count === 1
        ? 'Hay un agente trabajando. Se detendrá si reinicias.'
        : `Hay ${count} agentes trabajando. Se detendrán si reinicias.`,
    accept: 'Reiniciar',
  },
  refuse: 'Cancelar',
}
