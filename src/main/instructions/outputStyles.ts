/*
 * Keeps a writing style for each session and tells the agent of it. The "style" command stores the
 * chosen id in the session's metadata, and writeStylePrompt() reads it from there whenever the
 * rules are written. Both sides share only that id, so the choice lasts as long as the record does
 * and a changed fragment also reaches sessions that chose the style earlier.
 */
import type { ExtensionCommand } from '@loomdesk/engine-agents'
import type { SessionManager } from '../sessions/index.ts'

type Language = 'en' | 'es'

interface OutputStyle {
  id: string
  /** What it is like, for people. */
  description: Record<Language, string>
  /** What the agent is told of it. */
  promptFragment: string
}

/**
 * Ids have to be in lower case, since what people type is lowered before it is compared. None may
 * be "off", which clears the choice.
 */
const BUILTIN_OUTPUT_STYLES: readonly OutputStyle[] = [
  {
    id: 'concise',
    description: { en: 'short answers, with the result first', es: 'respuestas cortas, con el resultado primero' },
    promptFragment:
      'Answer in as few words as the matter allows. Begin with the result, and leave out what the user can see in the changes themselves.',
  },
  {
    id: 'explanatory',
    description: { en: 'says why, as well as what', es: 'dice por qué, además de qué' },
    promptFragment:
      'Explain your choices as you work: what you found in the code, which ways there were, and why you took this one. Keep the explanations out of the files.',
  },
  {
    id: 'plain',
    description: {
      en: 'everyday words, for people who do not program',
      es: 'palabras corrientes, para quien no programa',
    },
    promptFragment:
      'Write for somebody who does not program. Say what the change means for those who use the program, and explain each technical term that you cannot avoid.',
  },
]

type Sessions = Pick<SessionManager, 'store'>

/** Writes what the session's style adds to the rules. */
export function writeStylePrompt(sessions: Sessions, sessionId: string): string {
  // With no style, or an id that is no longer in the list, the text is empty and the agent writes
  // as usual.
  const style = findStyle(readStyleId(sessions, sessionId))
  return style ? `# How you write answers\n${style.promptFragment}` : ''
}

/** Lets people choose how the agent of a session writes its answers. */
export function createStyleCommand(
  sessions: Sessions,
  sessionId: string,
  getLanguage: () => Language,
): ExtensionCommand {
  return {
    name: 'style',
    description: 'Chooses how the agent writes its answers',
    handler(input) {
      const language = getLanguage()
      const { list, chosen, cleared, unknown } = texts[language]
      // " Concise " becomes "concise", so spaces and capitals do not matter.
      const id = input.trim().toLowerCase()
      if (id === '') {
        // Without a name nothing changes: the reply lists the styles, with the current one in
        // bold.
        const current = readStyleId(sessions, sessionId)
        const lines = BUILTIN_OUTPUT_STYLES.map((style) => {
          const name = style.id === current ? `**${style.id}**` : style.id
          return `- ${name}: ${style.description[language]}`
        })
        return { reply: [list, '', ...lines].join('\n') }
      }
      // An unknown name leaves the earlier choice as it was.
      if (id !== 'off' && !findStyle(id)) return { reply: unknown(id) }
      const outputStyleId = id === 'off' ? undefined : id
      // The other metadata is spread in first, because the new object would otherwise drop it.
      // "off" stores undefined over the old id.
      sessions.store.update(sessionId, ({ metadata }) => ({ metadata: { ...metadata, outputStyleId } }))
      return { reply: outputStyleId === undefined ? cleared : chosen(id) }
    },
  }
}

function readStyleId({ store }: Sessions, sessionId: string): unknown {
  // The value is unknown because metadata can hold anything. A missing record or missing metadata
  // gives undefined, which matches no style.
  return store.rawRecord(sessionId)?.metadata?.['outputStyleId']
}

function findStyle(id: unknown): OutputStyle | undefined {
  return BUILTIN_OUTPUT_STYLES.find((style) => style.id === id)
}

/**
 * Both languages need the same four keys, since the handler takes them out by language without a
 * fallback.
 */
const texts = {
  en: {
    list: 'Choose how I write with `/style` and one of these names, or go back with `/style off`:',
    chosen: (id: string) => `From now on, I write in the style “${id}” in this session.`,
    cleared: 'From now on, I write as I usually do.',
    unknown: (id: string) => `There is no style “${id}”. \`/style\` shows those that there are.`,
  },
  es: {
    list: 'Elige cómo escribo con `/style` y uno de estos nombres, o vuelve atrás con `/style off`:',
    chosen: (id: string) => `A partir de ahora escribo con el estilo «${id}» en esta sesión.`,
    cleared: 'A partir de ahora escribo como siempre.',
    unknown: (id: string) => `No hay ningún estilo «${id}». \`/style\` muestra los que hay.`,
  },
}
