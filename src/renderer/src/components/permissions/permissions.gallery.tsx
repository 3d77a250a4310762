/*
 * Shows the permissions section in the gallery, with fixed answers in place of the real calls. The
 * keys of `answers` are the channels that the cards invoke, and the entries vary on purpose: a
 * single file, a locked rule, a faulty rule, project rules without trust, a tool with an owner.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { PermissionsSection } from './PermissionsSection.tsx'

/**
 * It appears as two roots below, because a root carries one kind of access.
 */
const folder = '/home/ana/projects/notes-app'

/**
 * `satisfies` checks the shape without widening the type. The `false` for `ultra:canUseCopies`
 * lets the warning about copies appear once that switch is on.
 */
export default {
  title: 'Permissions',
  examples: {
    'Of an open session': (
      <div className="flex flex-col gap-4">
        <PermissionsSection />
      </div>
    ),
  },
  answers: {
    'permission:scopeGet': {
      roots: [
        { path: folder, origin: 'user', access: 'read' },
        { path: folder, origin: 'user', access: 'write' },
        { path: '/home/ana/mail/export/2026-12.mbox', origin: 'grant', access: 'read', fileOnly: true },
      ],
      rules: [{ kind: 'write', pattern: `${folder}/dist/**`, action: 'deny', origin: 'project', locked: true }],
      outsideAction: 'ask',
      quick: 'normal',
      errors: [{ origin: 'user', text: 'Leer(~/notes)', message: 'It does not say what to do.' }],
      projectRules: {
        projectPath: folder,
        sha256: 'a'.repeat(64),
        trusted: false,
        roots: [{ path: '/home/ana/projects/shared', origin: 'project', access: 'read' }],
        rules: [],
      },
    },
    'ultra:canUseCopies': false,
    'permission:sessionAllowedList': [
      { path: '/home/ana/mail/export/2026-12.mbox', kind: 'read', fileOnly: true },
      { toolName: 'read_files' },
      { toolName: 'run_commands', commandPattern: 'git log --oneline' },
      { toolName: 'fetch_web_content', commandPattern: 'developer.mozilla.org' },
    ],
    'permission:alwaysAllowList': [
      { toolName: 'editor' },
      { toolName: 'deploy', owner: 'plugin:ops' },
      {
        toolName: 'run_commands',
        commandPattern: 'npx playwright test --project=chromium --grep "drops (plain|rich) text"',
      },
    ],
  },
} satisfies Gallery
