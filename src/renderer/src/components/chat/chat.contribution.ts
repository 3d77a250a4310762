/*
 * Registers what the chat adds to the rest of the app: two components that are imported lazily,
 * commands for a session, and descriptions of tools, found by a pattern for their names. A command
 * asks `chatActions` whether the session it is meant for is the one whose actions are held there,
 * and then runs one of these by name. A tool's entry gives its icon and the words for its work, as
 * a translation key or, where they depend on the tool or its target, as a function.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import {
  Bot,
  ChartNoAxesColumn,
  FileText,
  Globe,
  ListChecks,
  MessageCircleQuestionMark,
  MessageSquareShare,
  Pencil,
  Plug,
  Search,
  Stethoscope,
  Terminal,
} from 'lucide-react'
import { listPatchedFiles } from '../../../../shared/patchedFiles.ts'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { nameSites } from '../ui/webPages.ts'
import { chatActions } from './chatActions.ts'
import { quoteQuestions } from './quoteQuestions.ts'

/**
 * Looked up by the name of the tool. A browser tool without a line here has no question of its
 * own, while the icon and the other words of the `browser` entry still apply to it.
 */
const browserQuestions: Record<string, ParseKeys> = {
  browser_click: 'browser.ask.click',
  browser_navigate: 'browser.ask.open',
  browser_read_console: 'browser.ask.readConsole',
  browser_read_page: 'browser.ask.read',
  browser_screenshot: 'browser.ask.picture',
  browser_type: 'browser.ask.type',
}

/**
 * Has the same names as `browserQuestions`. A tool that is added to only one of the two has words
 * for the question but none for what an answer covers, or the reverse.
 */
const browserWork: Record<string, ParseKeys> = {
  browser_click: 'browser.covers.click',
  browser_navigate: 'browser.covers.open',
  browser_read_console: 'browser.covers.readConsole',
  browser_read_page: 'browser.covers.read',
  browser_screenshot: 'browser.covers.picture',
  browser_type: 'browser.covers.type',
}

contribute('chat', {
  Transcript: lazyPiece(async () => (await import('./Transcript.tsx')).Transcript),
  SessionApproval: lazyPiece(async () => (await import('./SessionApproval.tsx')).SessionApproval),
  sessionCommands: {
    searchConversation: {
      label: 'chatSearch.command',
      icon: Search,
      order: 1,
      shortcut: 'Mod+F',
      // `chatActions` holds the actions of one session at a time. Without this comparison, the
      // command would be offered for another session too and then act on the one that is held.
      when: (_, { id }) => chatActions.getState().sessionId === id,
      run: () => chatActions.getState().run('search'),
    },
    conversationSummary: {
      label: 'workspace.showSummary',
      icon: ChartNoAxesColumn,
      isRare: true,
      order: 1,
      when: (_, { id }) => chatActions.getState().sessionId === id,
      on: { when: () => chatActions.getState().summaryOpen, label: 'workspace.hideSummary' },
      run: () => chatActions.getState().run('toggleSummary'),
    },
    exportDiagnostics: {
      label: 'diagnostics.command',
      icon: Stethoscope,
      isRare: true,
      order: 1,
      when: (_, { id }) => chatActions.getState().sessionId === id,
      run: () => chatActions.getState().run('exportDiagnostics'),
    },
    appendToProject: {
      label: 'chat.appendToProject',
      icon: MessageSquareShare,
      order: 1,
      permission: 'project:refine',
      when(_, { id }) {
        // Besides belonging to this session, the action has to be both listed and switched on. One
        // without an entry in `enabled` is undefined there and counts as off.
        const { sessionId, available, enabled } = chatActions.getState()
        return sessionId === id && available.includes('appendToProject') && enabled.appendToProject === true
      },
      run: () => chatActions.getState().run('appendToProject'),
    },
  },
  follows: [chatActions],
  tools: {
    read: {
      names: /^(?:read|read_files|view_file)$/i,
      icon: FileText,
      action: 'chat.actionReadFiles',
      question: 'approval.titles.readFiles',
      done: 'work.read',
      covers: 'approval.covers.read',
    },
    history: {
      names: /^search_history$/,
      icon: Search,
      action: 'chat.actionSearchHistory',
      done: 'work.history',
    },
    search: {
      names: /^(?:search|search_codebase|glob)$/i,
      icon: Search,
      action: 'chat.actionSearchFiles',
      question: 'approval.titles.searchFiles',
      done: 'work.search',
      covers: 'approval.covers.search',
    },
    command: {
      names: /^(?:run_commands|bash|execute_command)$/i,
      icon: Terminal,
      // The target can be missing. The sentence with a place for it would then have a gap, so
      // there is a key that does without.
      action: (_, target) =>
        target ? { key: 'chat.actionRunning', values: { target } } : { key: 'chat.actionRunCommand' },
      done: 'work.command',
    },
    edit: {
      names: /^(?:editor|apply_patch|edit_file)$/i,
      icon: Pencil,
      action: (_, target) =>
        target ? { key: 'chat.actionWriting', values: { target } } : { key: 'chat.actionEditFiles' },
      // The files are taken from the field `input` of the tool's input: `a.ts` and `b.ts` become
      // `a.ts, b.ts`. An input that is no record gives false, and one that names no file gives an
      // empty string. Both end as undefined, so that neither passes for a target.
      target: (input) => (isRecord(input) && listPatchedFiles(input.input).join(', ')) || undefined,
      done: 'work.editFiles',
      covers: 'approval.covers.edit',
    },
    web: {
      names: /^(?:fetch_web_content$|WebFetch)/i,
      icon: Globe,
      action: 'chat.actionReadPages',
      question: 'approval.titles.pages',
      target: nameSites,
      done: 'work.web',
      covers: 'approval.covers.web',
    },
    browser: {
      names: /^browser_(?!login$|type_secret$)/i,
      icon: Globe,
      action(tool, target) {
        if (tool !== 'browser_navigate') return { key: 'chat.actionBrowse' }
        if (!target) return { key: 'chat.actionOpenPage' }
        return { key: 'chat.actionOpening', values: { target: URL.parse(target)?.host || target } }
      },
      question: (tool) => browserQuestions[tool],
      done: 'work.browser',
      covers: (tool) => browserWork[tool],
    },
    tools: { names: /^tool_search$/, icon: ListChecks, action: 'chat.actionFindTools', done: 'work.tools' },
    mcp: { names: /^mcp__/i, icon: Plug, action: 'chat.actionMcp', done: 'work.mcp' },
    subagent: {
      names: /^(?:(?:spawn|wait|stop)_agent$|list_agents$|agent_output$|subagent_|task_)/i,
      icon: Bot,
      action: 'chat.actionSubagent',
      question: 'approval.titles.subagent',
      done: 'work.subagent',
    },
    question: {
      names: /^ask_questions?$/,
      icon: MessageCircleQuestionMark,
      action: 'chat.actionAsk',
      target: quoteQuestions,
      done: 'work.question',
    },
  },
})
