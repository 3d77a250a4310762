/*
 * Shows the components for copies with invented data, one entry per situation. `answers` is keyed
 * by the channels that such components invoke, and holds either a fixed value or a function of the
 * request. That lets one channel serve several examples: for `worktree:preview`, the folder
 * `/code/changed` gives a long branch with 3 changes, while other folders give `main` with none.
 */
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { Opener } from '../ui/Opener.fixture.tsx'
import { BringBackDialog } from './BringBackDialog.tsx'
import { CopiesSettings } from './CopiesSettings.tsx'
import { NewSessionPlace } from './NewSessionPlace.tsx'

/**
 * Long enough to show how names are cut or wrapped. It has a single slash, so the one `replace`
 * below is enough to turn it into a folder name that begins with `feature-receipts`.
 */
const longBranch = 'feature/receipts-in-all-the-languages-that-our-customers-speak'

function Place({ folder, isCopy = true }: { folder: string; isCopy?: boolean }) {
  // `isCopy` only sets the starting choice; a later change of the prop has no effect. Each change
  // is laid over the old choice, so picking a branch keeps the decision about the copy.
  const [choice, setChoice] = useState({ worktree: isCopy, baseBranch: '' })
  return (
    <NewSessionPlace
      folder={folder}
      isCopy={choice.worktree}
      baseBranch={choice.baseBranch}
      onChange={(change) => setChoice({ ...choice, ...change })}
    />
  )
}

/**
 * `satisfies` checks the object against `Gallery` without widening its type. The sizes cover
 * different units: 734,003,200 bytes are 700 MiB, 20,480 are 20 KiB, and 52,428,800 are 50 MiB.
 */
export default {
  title: 'Copies',
  examples: {
    'Before the first message': <Place folder="/code/website" />,
    'Without uncommitted changes': <Place folder="/code/changed" />,
    'In the folder itself': <Place folder="/code/website" isCopy={false} />,
    'Before the work comes back': (
      <Opener name="Bring back">
        {(onClose) => (
          <BringBackDialog session={{ id: 'copy', title: 'Mend the login', baseBranch: 'main' }} onClose={onClose} />
        )}
      </Opener>
    ),
    Settings: <CopiesSettings />,
  },
  answers: {
    'worktree:preview': ({ projectPath }) =>
      projectPath === '/code/changed' ? { branch: longBranch, changes: 3 } : { branch: 'main', changes: 0 },
    'worktree:findWork': { changes: 2, commits: 1, ignored: [] },
    'worktree:previewBringBack': {
      files: [
        { path: 'src/login.ts', kind: 'modified', added: 12, removed: 3 },
        { path: `${longBranch}/receipt.test.ts`, kind: 'added', added: 40, removed: 0 },
        { path: 'src/old.ts', kind: 'deleted', added: 0, removed: 210 },
      ],
      commits: [{ hash: 'a1b2c3d4', message: 'Test the login', author: 'Ana', committedAt: Date.parse('2027-01-01') }],
      isUncommitted: true,
      hooks: ['pre-commit'],
    },
    'git:branchesForPath': ['main', longBranch],
    'worktree:list': ({ projectPath }) =>
      ['main', longBranch].map((branch, index) => ({
        path: index === 0 ? projectPath : `/home/ana/.loomdesk/worktrees/website/${longBranch.replace('/', '-')}`,
        branch,
        commitHash: 'a1b2c3d4',
        isCurrent: index === 0,
        isBare: false,
        isDetached: false,
        isLocked: false,
      })),
    'project:purgePreview': ({ projectId }) => ({
      previewId: 'preview',
      projectId,
      items: [
        { id: '1', label: longBranch, path: '/copies/1', bytes: 734_003_200, changes: 3, commits: 1 },
        { id: '2', label: 'loom/mend-login-ab12cd', path: '/copies/2', bytes: 20_480, changes: 0, commits: 0 },
      ],
      recoveries: [
        {
          operationId: 'earlier',
          projectId,
          createdAt: '2027-01-01T10:00:00.000Z',
          expiresAt: '2027-01-31T10:00:00.000Z',
          restored: false,
          itemCount: 2,
          bytes: 52_428_800,
        },
      ],
    }),
  },
} satisfies Gallery
