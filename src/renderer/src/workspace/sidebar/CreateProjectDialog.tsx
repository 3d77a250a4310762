/*
 * Asks for a title and an idea, creates a project for the given folder and then opens it. What is
 * typed lives in a draft rather than in component state, and the draft ends only after the project
 * exists. The submit button sits in the footer outside the form and is tied to it by the form id,
 * so the two ids must stay the same.
 */
import { useOrganizationId } from '../../components/account/index.ts'
import { createProject } from '../../components/projects/index.ts'
import { Button, Field, Input, Modal, Textarea, useAttempt } from '../../components/ui/index.ts'
import { useWorkbench, type DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useDraft } from '../../store/index.ts'

/** Begins a project that lives in a folder. */
export function CreateProjectDialog({ folder, onClose }: { folder: string } & DialogProps) {
  const { t } = useTranslation()
  const { openProjectItem } = useWorkbench()
  const { organizationId } = useOrganizationId()
  // The folder is part of the key, so text begun for one folder does not turn up in the dialog of
  // another.
  const { value: draft, write, end } = useDraft(`project ${folder}`, { title: '', idea: '' }, { isKept: true })
  const { title, idea } = draft
  const { isBusy, error, attempt } = useAttempt()

  // A title of spaces trims to '' and keeps the button disabled. The null check also narrows
  // organizationId for the call in create.
  const canCreate = organizationId !== null && title.trim() !== '' && !isBusy
  const create = async () => {
    if (!canCreate) return
    await attempt(async () => {
      // If this rejects, the lines after it do not run: the draft and the dialog stay, and the
      // person can try again.
      const { id } = await createProject({ organizationId, title, idea: idea.trim(), repoPath: folder })
      end()
      onClose()
      openProjectItem({ kind: 'project', projectId: id, id })
    })
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('project.new')}
      description={<span className="wrap-anywhere">{folder}</span>}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form="new-project" disabled={!canCreate}>
            {t('project.create')}
          </Button>
        </>
      }
    >
      <form
        id="new-project"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void create()
        }}
      >
        <Field label={t('project.title')} error={error}>
          <Input data-autofocus value={title} onChange={(event) => write({ ...draft, title: event.target.value })} />
        </Field>
        <Field label={t('project.ideaLabel')} hint={t('project.ideaHint')}>
          <Textarea
            minRows={3}
            maxRows={12}
            value={idea}
            onChange={(event) => write({ ...draft, idea: event.target.value })}
          />
        </Field>
      </form>
    </Modal>
  )
}
