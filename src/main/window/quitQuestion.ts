import type { ShellQuestion } from '@loomdesk/desktop-shell'

/** Asked before the application ends with agents at work: in English for the language "en", else in Spanish. */
export function buildQuitQuestion(workingAgents: number, language: unknown): ShellQuestion {
  const { describe, ...texts } = language === 'en' ? en : es
  // Whoever just presses Enter or Escape loses no work.
  return { ...texts, message: describe(workingAgents), preselected: 'refuse' }
}

const en = {
  title: 'Quit LoomDesk?',
  describe: (count: number) =>
    count === 1
      ? 'An agent is still working. It stops when you quit.'
      : `${count} agents are still working. They stop when you quit.`,
  accept: 'Quit',
  refuse: 'Cancel',
}

const es: typeof en = {
  title: '¿Salir de LoomDesk?',
  describe: (count) =>
    count === 1
      ? 'Hay un agente trabajando. Se detendrá si sales.'
      : `Hay ${count} agentes trabajando. Se detendrán si sales.`,
  accept: 'Salir',
  refuse: 'Cancelar',
}
