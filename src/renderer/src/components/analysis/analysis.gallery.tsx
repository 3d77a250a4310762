/*
 * Shows the code analysis card with an invented status in which the last question failed.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { AnalysisSection } from './AnalysisSection.tsx'

/**
 * The provider is needed since the section takes its session from the app store. The state is
 * 'ready' although lastError is set, so both appear together.
 */
export default {
  title: 'Code analysis',
  examples: {
    'After a question that failed': (
      <AppStoreProvider>
        <AnalysisSection />
      </AppStoreProvider>
    ),
  },
  answers: {
    'lsp:status': {
      state: 'ready',
      lastError: 'LSP project exceeds the 10000-file limit; narrow its include/files configuration',
      providers: [
        {
          id: 'typescript',
          languageIds: ['typescript', 'javascript'],
          fileExtensions: ['.ts', '.js'],
          capabilities: ['diagnostics', 'symbols', 'references'],
          command: 'tsc',
          version: '7.1.2',
          installPolicy: 'bundled',
        },
      ],
    },
  },
} satisfies Gallery
