/*
 * Shows the set-up card and the safe mode notice with fixed answers in place of the real host.
 */
import type { DoctorCheck } from '@loomdesk/ipc/areas/system'
import type { Gallery } from '../../gallery/gallery.ts'
import { DoctorSection } from './DoctorSection.tsx'
import { SafeModeNotice } from './SafeModeNotice.tsx'

/**
 * One check for each way a row can look: an error cured by a link, by the settings or by advice
 * alone, an absent tool, and one in order.
 */
const checks: DoctorCheck[] = [
  { id: 'git', state: 'error', detail: 'spawn git ENOENT ⟦i18n:git.notInstalled⟧', action: 'installGit' },
  {
    id: 'providers',
    state: 'error',
    detail: '0 configured ⟦i18n:doctor.noneConfigured⟧',
    action: 'openProviderSettings',
  },
  { id: 'ports', state: 'error', detail: 'listen EPERM 127.0.0.1', action: 'checkLoopbackPolicy' },
  { id: 'git-lfs', state: 'unsupported', detail: 'ENOENT ⟦i18n:doctor.withoutLfs⟧', action: 'installGitLfs' },
  { id: 'runtime', state: 'ok', detail: 'desktop' },
]

/**
 * `project` has to be isolated here, as the notice draws nothing without it.
 */
export default {
  title: 'Set-up',
  examples: { Problems: <DoctorSection />, 'Above the instructions': <SafeModeNotice /> },
  answers: {
    'system:doctor': checks,
    'system:safeModeGet': { enabled: true, isolated: ['project', 'plugins'] },
    'system:safeModeSet': (state) => state,
  },
} satisfies Gallery
