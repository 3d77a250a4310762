/*
 * Shows the screen on which a new session is set up and its first message is written. The choice
 * of worktree and base branch lies in the shared `newSessionDraft` and the failure of a message in
 * the draft under `NEW_SESSION_DRAFT`; the controls write to `newSessionDraft` and this view reads
 * it again. A message goes through `start`, which hands `createSession` to the outbox, while the
 * context bar can begin a session without any text. Both ways share the same checks, and `prepare`
 * can only follow the creation, because it needs the new id.
 */
import type { ExecutionEnvironment } from '@loomdesk/engine-shared/browser'
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { samePath } from '../folders/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { useAppActions, useSession } from '../sessions/index.ts'
import { useAttempt } from '../ui/index.ts'
import { NewSessionPlace, planCopy } from '../worktrees/index.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import { LineAboveComposer } from '../../contributions/LineAboveComposer.tsx'
import { resumeSending, sendFirstMessage } from '../sessions/outbox.ts'
import { draftOf, NEW_SESSION_DRAFT, type Prompt } from '../sessions/sessionDrafts.ts'
import { useDraftTurnSettings } from '../sessions/turnSettings.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import { Composer } from './Composer.tsx'
import { useMissingStep } from './missingStep.ts'
import { newSessionDraft, useNewSessionDraft } from './newSessionDraft.ts'
import { SessionContextBar } from './SessionContextBar.tsx'
import { useNewSessionFolder } from './useNewSessionFolder.ts'

interface DraftViewProps {
  /** The folder from whose row the person began. */
  folder?: string
  /** The session belongs to it as long as it begins in the project's folder. */
  project?: ProjectSummary
  /** The session whose conversation it goes on with. */
  continues?: string | undefined
  /** The session exists. It takes the place of the draft, unless the person has left that: then the answer is false. */
  onCreated(sessionId: string): boolean
  onOpenSettings(section?: string, item?: string): void
  onOpenModels(): void
}

/** Where a session begins. On the first run it shows the one step that is missing. */
export function DraftView({ folder: beganIn, project, continues, onCreated, ...ways }: DraftViewProps) {
  const { t } = useTranslation()
  const { create } = useAppActions()
  const models = useModelOptions()
  const { settings, prepare, createFields } = useDraftTurnSettings()
  // Undefined until the list has been read, which `createSession` reports as still loading. The
  // store is declared below the component; that works because it is first touched on rendering,
  // when the whole module has run.
  const { value: environments } = useStore(environmentList)
  const folder = useNewSessionFolder(beganIn)
  const { worktree, baseBranch } = useNewSessionDraft()
  const { choosing, onCloseAutoFocus } = useBackToComposer()
  const [isBrowsing, setBrowsing] = useState(false)
  // The prompt on its way out. While it is set, the composer is told of it and the choice of place
  // counts as starting.
  const [leaving, setLeaving] = useState<Prompt>()
  const notSent = useStore(draftOf(NEW_SESSION_DRAFT), ({ notSent }) => notSent)
  useEffect(() => resumeSending({ id: NEW_SESSION_DRAFT, title: '' }), [])

  // With a project in `/work/shop`, only that same folder yields a target. Any other folder leaves
  // it undefined, and so does a project without a `repoPath`, but that one is not refused below:
  // its session begins without a `projectId`.
  const target = project?.repoPath && folder.path && samePath(project.repoPath, folder.path) ? project : undefined

  // Every check throws before anything is created, so a refusal leaves no session behind. The
  // thrown text is already translated, since it is meant to be read by the person.
  const createSession = async (text: string) => {
    if (!folder.path) throw new Error(t('newSession.pickFolder'))
    if (project?.repoPath && !target) {
      throw new Error(t('draft.projectFolderMismatch', { project: project.title, folder: project.repoPath }))
    }
    if (!environments) throw new Error(t('draft.environmentLoading'))
    const environment = environments.find(({ id }) => id === 'local')
    if (environment?.status !== 'available') throw new Error(t('draft.environmentUnavailable'))
    // The copy is planned, and awaited, before `create` is called, so a failing plan creates no
    // session either. Without a worktree the spread gets `false` and adds no field. Its fields
    // come last and would win over equal names in `createFields`.
    const session = await create({
      projectPath: folder.path,
      environmentId: environment.id,
      projectId: target?.id,
      transitionFromSessionId: continues,
      ...createFields,
      ...(worktree && (await planCopy(folder.path, baseBranch, text))),
    })
    // Otherwise the person has begun another new session meanwhile, whose settings must stay.
    if (onCreated(session.id)) newSessionDraft.clear()
    // Preparation is handed back rather than run here, so that the caller decides when it happens.
    // `startWithoutMessage` runs it at once.
    return { session, prepare: () => prepare(session.id) }
  }

  const { isBusy, error: startError, attempt } = useAttempt()
  const startWithoutMessage = async () => {
    const created = await createSession('')
    await created.prepare()
  }
  // A hook may not be called conditionally, so a draft that continues nothing asks for the empty
  // id.
  const origin = useSession(continues ?? '')
  // The origin goes before the project: a draft that continues a session is titled after that
  // session, even if it also has a target.
  const describeDraft = () => {
    if (origin) return t('continuation.titleOf', { title: origin.title })
    return target ? t('newSession.titleIn', { project: target.title }) : t('newSession.title')
  }

  // The session is not created here but by the function given to the outbox, with the text of the
  // prompt, which `planCopy` takes too.
  const start = async (prompt: Prompt) => {
    setLeaving(prompt)
    await sendFirstMessage(NEW_SESSION_DRAFT, prompt, () => createSession(prompt.text))
    setLeaving(undefined)
  }

  const missingStep = useMissingStep({
    hasFolder: folder.path !== undefined,
    openProviders: (id) => ways.onOpenSettings('providers', id),
    openModels: ways.onOpenModels,
    chooseFolder: () => setBrowsing(true),
  })
  const isReady = !models.loading && !folder.loading
  // Runs when loading ends and again when the folder browser closes. While that is open, the focus
  // must stay in it.
  useEffect(() => {
    if (isReady && !isBrowsing) focusComposer(NEW_SESSION_DRAFT)
  }, [isReady, isBrowsing])
  // This return has to stay below all the hooks, since React needs the same hooks in the same
  // order on each render.
  if (!isReady) return null

  return (
    <div className="flex h-full flex-col overflow-y-auto px-4">
      {/* On a phone the composer stands where it does in a conversation: above the keyboard. */}
      <div className="m-auto w-full max-w-180 py-6 max-sm:mb-0 max-sm:pb-[max(12px,env(safe-area-inset-bottom))]">
        <div className="mb-2 flex min-h-control items-center gap-1">
          <h1 className="truncate text-title font-semibold">{describeDraft()}</h1>
          {!missingStep && folder.path && (
            <SessionContextBar
              path={folder.path}
              folders={folder.folders}
              onChange={(projectPath) => newSessionDraft.set({ projectPath })}
              onBrowse={() => setBrowsing(true)}
              onStart={() => void attempt(startWithoutMessage)}
            />
          )}
        </div>
        <LineAboveComposer folder={folder.path} className="not-empty:mb-2" />
        <Composer
          draftId={NEW_SESSION_DRAFT}
          workspace={{ folder: folder.path }}
          placeholder={t('composer.placeholderNew')}
          isTall
          settings={settings}
          missingStep={missingStep}
          leaving={leaving}
          onSubmit={(prompt) => void start(prompt)}
          error={notSent ?? startError ?? models.error}
        />
        {!missingStep && folder.path && (
          <NewSessionPlace
            folder={folder.path}
            isCopy={worktree}
            baseBranch={baseBranch}
            isStarting={leaving !== undefined || isBusy}
            onChange={(choice) => newSessionDraft.set(choice)}
          />
        )}
      </div>
      <FolderBrowser
        open={isBrowsing}
        onOpenChange={setBrowsing}
        onSelect={choosing((projectPath: string) => newSessionDraft.set({ projectPath }))}
        onCloseAutoFocus={onCloseAutoFocus}
      />
    </div>
  )
}

/** Where a session can run. Nothing has to be followed: the list changes in the settings only, which are another page. */
const environmentList = new SharedReading<readonly ExecutionEnvironment[]>({
  read: () => invoke('executionEnvironment:list'),
})
