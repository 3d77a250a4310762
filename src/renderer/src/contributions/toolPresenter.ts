import { Wrench } from 'lucide-react'
import type { ToolState } from '../components/chat/chatEvent.ts'
import { contributed, type ToolAction, type ToolKind } from './registry.ts'

export interface ToolPresenter extends Omit<ToolKind, 'names'> {
  /** The kind of work that the tool does. */
  category: string
  /** A short preview of what the call was given. */
  summarize(input: unknown): string | undefined
}

const PREVIEW_LENGTH = 160

const genericPresenter: ToolPresenter = {
  category: 'generic',
  icon: Wrench,
  action: (tool) => ({ key: 'chat.actionUnknownTool', values: { tool: readableToolName(tool) } }),
  done: 'work.generic',
  summarize: () => undefined,
}

export function getToolPresenter(toolName: string): ToolPresenter {
  const { presenters, byTool } = readPresenters()
  const presenter =
    byTool.get(toolName) ?? presenters.find(({ names }) => names.test(toolName))?.presenter ?? genericPresenter
  byTool.set(toolName, presenter)
  return presenter
}

/** How work of a kind is shown, whichever tool did it. */
export function presenterOfKind(category: string): ToolPresenter {
  const { presenters } = readPresenters()
  return presenters.find(({ presenter }) => presenter.category === category)?.presenter ?? genericPresenter
}

let known: ReturnType<typeof describePresenters> | undefined

/** A long conversation asks thousands of times. */
function readPresenters() {
  const contributions = contributed()
  if (known?.contributions !== contributions) known = describePresenters(contributions)
  return known
}

function describePresenters(contributions: ReturnType<typeof contributed>) {
  const presenters = contributions
    .flatMap(({ tools }) => Object.entries(tools ?? {}))
    .map(([category, { names, ...look }]) => ({ names, presenter: { ...look, category, summarize: previewInput } }))
  return { contributions, presenters, byTool: new Map<string, ToolPresenter>() }
}

/** The state that a row shows for any status that a tool reports. */
export function normalizeToolStatus(status: string, orphaned = false): ToolState {
  if (orphaned) return 'orphaned'
  return isToolState(status) ? status : 'running'
}

/** The name of a tool as people would write it. */
export function readableToolName(toolName: string): string {
  return omitServer(toolName).replaceAll('_', ' ')
}

/** The readable name of a tool, behind that of the MCP server that brings it, if one does. */
export function readableToolSource(toolName: string): string {
  const [server, ...rest] = toolName.replace(/^mcp__/, '').split('__')
  const tool = readableToolName(toolName)
  return rest.length > 0 && server !== 'loomdesk' ? `${server} · ${tool}` : tool
}

/** Names the running call. The detail is what the tool works on, where that is known. */
export function describeProviderTool(toolName: string, detail?: string): ToolAction {
  const name = omitServer(toolName)
  const { action } = getToolPresenter(name)
  return typeof action === 'function' ? action(name, detail) : { key: action }
}

function omitServer(toolName: string): string {
  return toolName.split('__').at(-1) || toolName
}

function previewInput(input: unknown): string | undefined {
  if (typeof input === 'string') return input.slice(0, PREVIEW_LENGTH)
  if (typeof input !== 'object' || input === null) return undefined
  try {
    return JSON.stringify(input).slice(0, PREVIEW_LENGTH)
  } catch {
    return undefined
  }
}

function isToolState(status: string): status is ToolState {
  return ['queued', 'running', 'ok', 'error', 'rejected', 'cancelled'].includes(status)
}
