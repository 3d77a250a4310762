import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { connectNodes, createEmptyDiagram, createNode, deleteNodes, type NodeChanges, updateNode } from './diagram.ts'

export type Change = (diagram: FlowboardDiagram) => FlowboardDiagram

export const at = (x: number) => ({ x, y: 0 })
export const add =
  (id: string): Change =>
  (diagram) =>
    createNode(diagram, { id, position: at(0) }).diagram
export const link =
  (id: string, source: string, target: string): Change =>
  (diagram) =>
    connectNodes(diagram, { id, source, target }).diagram
export const set =
  (id: string, changes: NodeChanges): Change =>
  (diagram) =>
    updateNode(diagram, id, changes)
export const remove =
  (...ids: string[]): Change =>
  (diagram) =>
    deleteNodes(diagram, ids)
export const apply = (diagram: FlowboardDiagram, ...changes: Change[]) =>
  changes.reduce((result, change) => change(result), diagram)

export const board = apply(createEmptyDiagram(), add('a'), add('b'), add('c'), link('e', 'a', 'b'))
