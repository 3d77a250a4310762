/*
 * Edits the agent and effort that taskDefaults holds and that the composer copies into a new task.
 * Each choice is stored as it is made, so there is nothing to save or cancel, and the button only
 * closes the dialog.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, Field, Modal, Select } from '../ui/index.ts'
import { useAgentNames } from '../profiles/profilesOf.ts'
import { setTaskDefault, taskDefaults } from './taskDefaults.ts'

interface TaskDefaultsDialogProps extends DialogProps {
  /**
   * Decides, together with the folder, where the names of the agents are looked up.
   */
  sessionId: string | undefined
  /** Where no session works on the plan. */
  folder?: string | undefined
}

/** Chooses who runs the tasks that people add, and how hard they think. */
export function TaskDefaultsDialog({ sessionId, folder, onClose }: TaskDefaultsDialogProps) {
  const { t } = useTranslation()
  // A default that is not set becomes the empty text, which is the value of the first option in
  // both selects.
  const { agent = '', effort = '' } = useStore(taskDefaults)
  const agents = useAgentNames(sessionId, folder)
  // A stored agent that is no longer offered stays in the list, or the select would have no option
  // for its own value. With "a" and "b" on offer and "c" stored, the names are "a", "b", "c".
  const names = agent === '' || agents.includes(agent) ? agents : [...agents, agent]
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('taskDefaults.title')}
      footer={<Button onClick={onClose}>{t('taskDefaults.done')}</Button>}
    >
      <div className="flex flex-col gap-4">
        <Field label={t('planPanel.agent')} hint={t('taskDefaults.agentHint')}>
          <Select
            className="w-full"
            value={agent}
            onChange={({ target }) => setTaskDefault('agent', target.value)}
            options={[
              { value: '', label: t('planPieces.agentAuto') },
              ...names.map((name) => ({ value: name, label: name })),
            ]}
          />
        </Field>
        <Field label={t('taskDetails.effort')} hint={t('taskDefaults.effortHint')}>
          <Select
            className="w-full"
            value={effort}
            onChange={({ target }) => setTaskDefault('effort', target.value)}
            options={[
              { value: '', label: t('taskDefaults.inherited') },
              ...['low', 'medium', 'high', 'max'].map((level) => ({ value: level, label: level })),
            ]}
          />
        </Field>
      </div>
    </Modal>
  )
}
