import { useWorkbench } from '../../contributions/index.ts'
import { DraftView } from '../composer/index.ts'

/** Where a session begins. It takes the place of this page as soon as it exists. */
export function NewSessionPage({ folder }: { folder?: string }) {
  const { openSession, openView } = useWorkbench()
  return (
    <DraftView
      folder={folder}
      onCreated={openSession}
      onOpenSettings={(section) => openView('settings', { section })}
    />
  )
}
