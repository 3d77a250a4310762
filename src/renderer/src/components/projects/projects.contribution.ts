/*
 * Registers what projects add to the app: wording and an icon for two groups of tools, and a
 * settings card that loads on demand. The patterns match whole names, so `project_get` counts as
 * reading and `project_note` as a change.
 */
import { FolderKanban } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('projects', {
  tools: {
    projectRead: {
      names: /^(?:project_(?:list|get|analysis_read)|plan_list)$/,
      icon: FolderKanban,
      action: 'project.actionRead',
      question: 'project.questionRead',
      done: 'project.read',
    },
    projectChange: {
      names: /^(?:project_(?:create|update|note|plan_update|analysis_write)|plan_create)$/,
      icon: FolderKanban,
      action: 'project.actionChange',
      question: 'project.questionChange',
      done: 'project.changed',
    },
  },
  settings: [
    {
      section: 'workspace',
      Card: lazyPiece(async () => (await import('./ArchivedProjects.tsx')).ArchivedProjects),
    },
  ],
})
