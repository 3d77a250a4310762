/*
 * Registers what local models add to the app: a page, a command that opens it, an entry in the
 * model menu, a line at the composer and the wording for the ollama tools. It runs as a side
 * effect of being imported. The page and the line are imported lazily, while ManageModels and the
 * transfers module load along with this one.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import { Boxes } from 'lucide-react'
import { contribute, lazyPiece, lazyView } from '../../contributions/index.ts'
import { ManageModels } from './ManageModels.tsx'
// Notes which downloads fail while the page with them is closed.
import './transfers.ts'

/**
 * Merges into the shared Views interface, which gives the 'models' view its typed parameters.
 */
declare module '../../contributions/views.ts' {
  interface Views {
    models: {
      /** The server that is shown first. */
      providerId?: string
    }
  }
}

/**
 * Tool input has no known shape, so both checks come before the read: { model: 7 } or a plain
 * string gives undefined, not a wrong name.
 */
const nameModel = (input: unknown) => (isRecord(input) && typeof input.model === 'string' ? input.model : undefined)

contribute('ollama', {
  views: {
    models: {
      title: () => 'nav.sections.models',
      Page: lazyView(async () => (await import('./ModelsPage.tsx')).ModelsPage),
    },
  },
  commands: {
    models: {
      label: 'nav.sections.models',
      icon: Boxes,
      in: ['account'],
      run: ({ openView }) => openView('models', {}),
    },
  },
  modelMenu: [{ order: 8, Entry: ManageModels }],
  // Above all other lines: nothing else happens until the model is loaded.
  composerLines: [{ order: -2, Line: lazyPiece(async () => (await import('./LoadingLine.tsx')).LoadingLine) }],
  tools: {
    modelPull: {
      names: /^ollama_pull$/,
      icon: Boxes,
      action: 'ollama.tool.pulling',
      question: 'ollama.tool.pull',
      target: nameModel,
      done: 'ollama.tool.pulled',
    },
    modelRemove: {
      names: /^ollama_remove$/,
      icon: Boxes,
      action: 'ollama.tool.removing',
      question: 'ollama.tool.remove',
      target: nameModel,
      done: 'ollama.tool.removed',
    },
    modelMemory: {
      names: /^ollama_(?:un)?load$/,
      icon: Boxes,
      action: 'ollama.tool.moving',
      // The pattern above admits just ollama_load and ollama_unload, so whatever is not the first
      // is the second.
      question: (tool) => (tool === 'ollama_load' ? 'ollama.tool.load' : 'ollama.tool.unload'),
      target: nameModel,
      done: 'ollama.tool.moved',
    },
    models: {
      names: /^ollama_/,
      icon: Boxes,
      action: 'ollama.tool.looking',
      // This entry's pattern also matches the names of the narrower entries above. A name that is
      // neither cancelling nor searching gets the general question.
      question(tool) {
        if (tool === 'ollama_cancel_pull') return 'ollama.tool.cancel'
        return tool === 'ollama_search' ? 'ollama.tool.search' : 'ollama.tool.look'
      },
      done: 'ollama.tool.looked',
    },
  },
})
