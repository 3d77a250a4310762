/**
 * Holds the English and Spanish wording for side questions and adds its keys to the `Texts`
 * interface of the i18n module. English sets the shape that the other language must follow.
 */
const en = {
  aside: {
    command: 'Ask something aside',
    answerCommand: 'Hand the answer to the conversation',
    prompt: 'Ask aside',
    promptHint:
      'Another agent answers in a session of its own. It knows the latest messages and changes nothing, and the work here goes on.',
    ask: 'Ask',
    askFailed: 'The question was not asked',
    created: 'Your question is being answered',
    createdHint: 'It has a session of its own. “/answer” there brings the answer here.',
    notAside: 'This session is no question that was asked aside.',
    answerPrompt: 'Hand over this answer?',
    answer: 'Hand over',
    answerFailed: 'The answer could not be read',
    answered: 'Asked aside',
  },
}

/**
 * The type makes a missing or misspelt key a compile error, but does not compare the wording. The
 * command `/answer` stays untranslated, since it is what a person types.
 */
const es: typeof en = {
  aside: {
    command: 'Preguntar algo aparte',
    answerCommand: 'Llevar la respuesta a la conversación',
    prompt: 'Preguntar aparte',
    promptHint:
      'Otro agente responde en una sesión propia. Conoce los últimos mensajes y no cambia nada, y el trabajo aquí continúa.',
    ask: 'Preguntar',
    askFailed: 'No se ha podido preguntar',
    created: 'Tu pregunta se está respondiendo',
    createdHint: 'Tiene una sesión propia. Allí, «/answer» trae la respuesta aquí.',
    notAside: 'Esta sesión no es una pregunta que se hizo aparte.',
    answerPrompt: '¿Llevar esta respuesta?',
    answer: 'Llevar',
    answerFailed: 'No se ha podido leer la respuesta',
    answered: 'Preguntado aparte',
  },
}

export default { en, es }

/**
 * An interface cannot extend `typeof en` directly, so the type needs a name first.
 */
type AsideTexts = typeof en
/**
 * Merges with the interface that the module declares, rather than replacing it.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends AsideTexts {}
}
