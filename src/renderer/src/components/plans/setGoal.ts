import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { sendMessage } from '../sessions/outbox.ts'
import { returnToDraft } from '../sessions/sessionDrafts.ts'
import { pushToast, tellFailure } from '../../store/index.ts'

type Recipient = Parameters<typeof sendMessage>[0]

const controls = ['pause', 'resume', 'clear'] as const

/** What "/goal" does: without a word it tells the goal, or asks for one. The agent goes on by itself until the goal is reached. */
export async function setGoal(workbench: Workbench, session: Recipient, words: string): Promise<void> {
  await tellFailure(runCommand(workbench, session, words.trim()), i18n.t('planPanel.goalFailed'))
}

async function runCommand(workbench: Workbench, session: Recipient, words: string): Promise<void> {
  const { id: sessionId } = session
  const objective = words || (await findObjective(workbench, sessionId))
  if (!objective) return
  const action = controls.find((control) => control === objective.toLowerCase())
  const command = action ? { action } : ({ action: 'start', condition: objective } as const)
  try {
    await invoke('session:planGoalCommand', { sessionId, ...command })
  } catch (error) {
    returnToDraft(sessionId, { text: `/goal ${objective}`, images: [] })
    throw error
  }
  if (action) return
  const isSent = await sendMessage(session, { text: objective, images: [] })
  // The message with the goal was not sent, so the agent must not begin to work on it.
  if (!isSent) await invoke('session:planGoalCommand', { sessionId, action: 'pause' })
}

async function findObjective({ ask, now }: Workbench, sessionId: string): Promise<string | null> {
  const { auto } = await invoke('session:planGet', { sessionId })
  // By now the person may be looking at another session.
  if (now().session?.id !== sessionId) return null
  if (!auto.goal) return ask({ title: i18n.t('planPanel.newGoal') })
  pushToast({ title: i18n.t('planPanel.currentGoal'), description: auto.goal.condition })
  return null
}
