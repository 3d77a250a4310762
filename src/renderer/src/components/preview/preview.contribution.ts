/*
 * Registers the texts and icons for the preview tools, and the settings card for the workspace
 * section. Each pattern is anchored at both ends, so it matches one exact tool name.
 */
import { AppWindow } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

// The card's module is imported inside a function, so registering does not load it.
contribute('preview', {
  tools: {
    previewRun: {
      names: /^preview_run$/,
      icon: AppWindow,
      action: 'preview.actionRun',
      question: 'preview.question',
      done: 'preview.ran',
    },
    preview: {
      names: /^preview_list$/,
      icon: AppWindow,
      action: 'preview.actionList',
      done: 'preview.listed',
    },
    previewRevoke: {
      names: /^preview_revoke_profile$/,
      icon: AppWindow,
      action: 'preview.actionRevoke',
      question: 'preview.questionRevoke',
      done: 'preview.revoked',
    },
  },
  settings: [
    { section: 'workspace', Card: lazyPiece(async () => (await import('./PreviewSettings.tsx')).PreviewSettings) },
  ],
})
