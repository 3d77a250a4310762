/*
 * Puts together the text for the agent that works on one step of a workflow. The engine builds the
 * prompt itself from the definition, the earlier results and the variables. In front of it goes an
 * internal note with rules in the same language, some of which depend on the graph and on who does
 * the step.
 */
import { buildStepPrompt, listAwaitedWords } from '@loomdesk/engine-core/workflows'
import type { WorkflowStep, WorkflowStepResult } from '@loomdesk/engine-shared'
import { writeInternalUserNote } from '../../shared/internalUserNotes.ts'
import type { WorkflowRun } from './workflowRunStore.ts'

/**
 * Both languages need the same keys, since the code below picks one and uses its entries without a
 * fallback.
 */
const notes = {
  en: {
    result:
      'Your last message is the result of this step, and all that the next ones get of it: write down there what they need to know. If you have to ask the user something, use the tool for questions. Nobody answers a question at the end of your message.',
    words: (words: string) =>
      `What happens next depends on your last message. Write these words there exactly as they stand here if they are true, and leave them out if they are not: ${words}`,
    shared:
      'Others work in the same folder at the same time. Change only what belongs to your task, and never run git stash, git checkout, git restore, git reset or git clean, which would take their work.',
  },
  es: {
    result:
      'Tu último mensaje es el resultado de este paso, y todo lo que los siguientes reciben de él: escribe ahí lo que necesitan saber. Si tienes que preguntar algo al usuario, usa la herramienta para preguntas. Nadie responde a una pregunta al final de tu mensaje.',
    words: (words: string) =>
      `Lo que sigue depende de tu último mensaje. Escribe ahí estas palabras exactamente como están aquí si son ciertas, y no las escribas si no lo son: ${words}`,
    shared:
      'Otros trabajan en la misma carpeta al mismo tiempo. Cambia solo lo que es de tu tarea y no ejecutes nunca git stash, git checkout, git restore, git reset ni git clean, que se llevarían su trabajo.',
  },
}

interface StepPrompt {
  /**
   * Just these two parts of a run are needed, so a caller can pass them without a whole run.
   */
  run: Pick<WorkflowRun, 'definition' | 'variables'>
  step: WorkflowStep
  previous: readonly WorkflowStepResult[]
  language: 'en' | 'es'
  /** Another agent does the step, perhaps beside others. */
  isDelegated: boolean
}

/** What the agent that does a step reads. People see it without the rules in front. */
export function writeStepPrompt({ run, step, previous, language, isDelegated }: StepPrompt): string {
  const { definition, variables } = run
  // Without a graph no words are awaited, and the rule about them is left out.
  const words = definition.graph ? listAwaitedWords(definition.graph, step.id) : []
  const text = notes[language]
  // The rule about the result is always there. The quotes from JSON.stringify show where each word
  // begins and ends, even if it holds a comma or a space.
  const rules = [
    text.result,
    ...(words.length > 0 ? [text.words(words.map((word) => JSON.stringify(word)).join(', '))] : []),
    ...(isDelegated ? [text.shared] : []),
  ]
  const prompt = buildStepPrompt({ definition, step, previous, variables, language })
  // The rules are wrapped separately from the prompt, which is how they can be hidden from people.
  return writeInternalUserNote(rules.join('\n')) + prompt
}
