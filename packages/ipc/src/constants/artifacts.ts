import type { artifactChannels } from '../areas/artifacts.ts'

/** What agents can do with artifacts, categories and designs, by the tool that does it. */
export const ARTIFACT_LIBRARY_TOOL_ACTIONS = {
  artifacts: [
    'open',
    'create',
    'list',
    'read',
    'update',
    'set_owner',
    'set_category',
    'apply_design',
    'export_pdf',
    'delete',
  ],
  artifact_categories: ['list', 'create', 'rename', 'reorder', 'delete'],
  artifact_designs: [
    'list',
    'read',
    'create',
    'update',
    'save_from_document',
    'set_scope',
    'set_default',
    'copy',
    'delete',
    'preview',
  ],
} as const

type ToolActions = typeof ARTIFACT_LIBRARY_TOOL_ACTIONS

/** The channel that an interface calls, and the action of an agent's tool that does the same. */
type UiAction = {
  [Tool in keyof ToolActions]: {
    channel: keyof typeof artifactChannels
    tool: Tool
    action: ToolActions[Tool][number]
  }
}[keyof ToolActions]

const list = { channel: 'artifacts:list', tool: 'artifacts', action: 'list' } as const
const listFolder = { channel: 'artifacts:listFolder', tool: 'artifacts', action: 'list' } as const
const remove = { channel: 'artifacts:delete', tool: 'artifacts', action: 'delete' } as const

/**
 * What people can do with them, by the place where they do it. These places call no other channels, so an agent can do
 * whatever a person can.
 */
export const ARTIFACT_UI_ACTIONS = {
  viewerMenu: {
    rename: { channel: 'artifacts:update', tool: 'artifacts', action: 'update' },
    moveToProject: { channel: 'artifacts:setOwner', tool: 'artifacts', action: 'set_owner' },
    returnToSession: { channel: 'artifacts:setOwner', tool: 'artifacts', action: 'set_owner' },
    applyDesign: { channel: 'artifacts:applyDesign', tool: 'artifacts', action: 'apply_design' },
    saveFormat: { channel: 'artifacts:saveFormat', tool: 'artifact_designs', action: 'save_from_document' },
    exportPdf: { channel: 'artifacts:exportPdf', tool: 'artifacts', action: 'export_pdf' },
    listFolder,
    delete: remove,
  },
  projectView: {
    list,
    listFolder,
    setCategory: { channel: 'artifacts:setCategory', tool: 'artifacts', action: 'set_category' },
    createCategory: { channel: 'categories:create', tool: 'artifact_categories', action: 'create' },
    renameCategory: { channel: 'categories:rename', tool: 'artifact_categories', action: 'rename' },
    reorderCategories: { channel: 'categories:reorder', tool: 'artifact_categories', action: 'reorder' },
    deleteCategory: { channel: 'categories:delete', tool: 'artifact_categories', action: 'delete' },
    delete: remove,
  },
  designsSettings: {
    copy: { channel: 'designs:copy', tool: 'artifact_designs', action: 'copy' },
    setScope: { channel: 'designs:setScope', tool: 'artifact_designs', action: 'set_scope' },
    setDefault: { channel: 'designs:setDefault', tool: 'artifact_designs', action: 'set_default' },
    delete: { channel: 'designs:delete', tool: 'artifact_designs', action: 'delete' },
  },
} as const satisfies Record<string, Record<string, UiAction>>
