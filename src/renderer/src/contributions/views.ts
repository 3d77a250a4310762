/**
 * The views of the window's centre, each with what it is opened with. A subject that contributes one names it here:
 * `declare module '../../contributions/views.ts' { interface Views { board: { boardId: string } } }`.
 * @public
 */
export interface Views {}

export type ViewName = keyof Views
