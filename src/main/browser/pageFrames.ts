import type { EmbeddedView } from '@loomdesk/desktop-shell'
import { localizedError } from '@loomdesk/ipc'
import { labelOf, parseAxTree, type AxNode, type ElementLabel, type OutlinedFrame } from './accessibilityOutline.ts'
import { findFocusedFrame, isReachedBy, nameElement } from './pageScripts.ts'

interface PagePlace {
  sessionId: string
  frameId: string
}

/** A node of a page. Each process numbers its nodes anew. */
export interface PageNode extends PagePlace {
  backendNodeId: number
  /** The label that the node had when the page was last read. */
  label?: ElementLabel
}

export interface Point {
  x: number
  y: number
}

interface FrameTree {
  frame: { id: string }
  childFrames?: FrameTree[]
}

/** The name of the world in which scripts of ours run, and which the page cannot reach. */
export const OWN_WORLD = 'loomdesk'

/** How long a frame may take to answer. A later one, such as that of a busy advertisement, is left out. */
const FRAME_MS = 3000

/** The frames of a page. Those of other sites live in processes of their own, each with its own DevTools session. */
export class PageFrames {
  readonly #view: EmbeddedView
  /** By session: the frame at its top, and the session of the page around it. */
  readonly #sessions = new Map<string, { frameId: string; parent: string }>()
  readonly #refs = new Map<string, PageNode>()
  readonly #names = new Map<string, string>()
  /** The number of all references that there have been, so that none is given twice. */
  #count = 0

  constructor(view: EmbeddedView, prepare: (sessionId: string) => void) {
    this.#view = view
    view.on('event', ({ method, params, sessionId }) => {
      const id = params['sessionId'] as string
      if (method === 'Target.attachedToTarget') {
        const { targetId, type } = params['targetInfo'] as { targetId: string; type: string }
        if (type === 'iframe') this.#sessions.set(id, { frameId: targetId, parent: sessionId! })
        prepare(id)
      } else if (method === 'Target.detachedFromTarget') {
        this.#sessions.delete(id)
        this.#forget((node) => node.sessionId === id)
      } else if (method === 'Page.frameNavigated') {
        this.#forgetFrame((params['frame'] as { id: string }).id)
      } else if (method === 'Page.frameDetached') {
        this.#forgetFrame(params['frameId'] as string)
      }
    })
  }

  get sessions(): string[] {
    return [this.#view.sessionId, ...this.#sessions.keys()]
  }

  /** Describes the page with all that its frames show. */
  async read(): Promise<{ yaml: string; refCount: number }> {
    const frames = new Map<string, OutlinedFrame>()
    const readFrame = async (sessionId: string, frameId: string): Promise<OutlinedFrame> => {
      const { nodes } = await this.#view.send<{ nodes?: AxNode[] }>(
        'Accessibility.getFullAXTree',
        { frameId },
        sessionId,
      )
      return {
        nodes: nodes ?? [],
        refOf: (backendNodeId, label) => this.nameNode({ sessionId, frameId, backendNodeId, label }),
        findFrame: (backendNodeId) => frames.get(keyOf(sessionId, backendNodeId)),
      }
    }
    const readInner = async (sessionId: string, frameId: string, parent: string) => {
      const [frame, owner] = await Promise.all([readFrame(sessionId, frameId), this.#findOwner(frameId, parent)])
      frames.set(keyOf(parent, owner), frame)
    }
    const main = readFrame(this.#view.sessionId, this.#view.targetId)
    const readSession = async (sessionId: string) => {
      const { frameTree } = await this.#view.send<{ frameTree: FrameTree }>('Page.getFrameTree', {}, sessionId)
      const [top, ...others] = listFrames(frameTree)
      const around = this.#sessions.get(sessionId)
      const readings = others.map((frameId) => readInner(sessionId, frameId, sessionId))
      if (around && top !== undefined) readings.push(readInner(sessionId, top, around.parent))
      await Promise.allSettled(readings)
    }
    const inner = Promise.allSettled(this.sessions.map(readSession))
    const page = await main
    await Promise.race([inner, new Promise((resolve) => setTimeout(resolve, FRAME_MS).unref())])
    const { yaml, refMap } = parseAxTree(page.nodes, page)
    return { yaml, refCount: refMap.size }
  }

  /** Answers the reference that a node has as long as its page stays. */
  nameNode(node: PageNode, kind = 'ref'): string {
    const key = keyOf(node.sessionId, node.backendNodeId)
    let ref = this.#names.get(key)
    if (ref === undefined) {
      ref = `${kind}_${++this.#count}`
      this.#names.set(key, ref)
    }
    this.#refs.set(ref, node)
    return ref
  }

  findNode(ref: string): PageNode | undefined {
    return this.#refs.get(ref)
  }

  requireNode(ref: string): PageNode {
    const node = this.findNode(ref)
    if (node) return node
    const message = `Ref "${ref}" stale o inválida, vuelve a leer la página con browser_read_page`
    throw localizedError(message, 'browserFailure.stale')
  }

  /** Finds the frame in which a node lies, and what people call it. */
  async locate(sessionId: string, backendNodeId: number): Promise<PageNode> {
    const place = { backendNodeId, fetchRelatives: false }
    const [{ node }, { nodes }] = await Promise.all([
      this.#view.send<{ node: { frameId?: string } }>('DOM.describeNode', { backendNodeId }, sessionId),
      this.#view.send<{ nodes: AxNode[] }>('Accessibility.getPartialAXTree', place, sessionId),
    ])
    const frameId = node.frameId ?? this.#sessions.get(sessionId)?.frameId ?? this.#view.targetId
    return { sessionId, frameId, backendNodeId, label: nodes[0] && labelOf(nodes[0]) }
  }

  /** Calls a function with a node, in a world of its own that the page cannot change. Plain data comes out. */
  async call<Parameters extends unknown[], Result>(
    node: PageNode,
    work: (node: never, ...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Result> {
    const objectId = await this.#resolve(node)
    const call = {
      functionDeclaration: `function (...parameters) { return (${work.toString()})(this, ...parameters) }`,
      objectId,
      arguments: parameters.map((value) => ({ value })),
      returnByValue: true,
      userGesture: true,
    }
    try {
      return readResult(await this.#view.send<Evaluation<Result>>('Runtime.callFunctionOn', call, node.sessionId))
    } finally {
      this.#view.send('Runtime.releaseObject', { objectId }, node.sessionId).catch(() => {})
    }
  }

  /** Calls a function for the page as a whole, in the same world. */
  evaluate<Parameters extends unknown[], Result>(
    work: (...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Result> {
    return this.#evaluate(writeCall(work, parameters))
  }

  /** Calls a function for the frame that has the focus, as a step of the person. */
  async evaluateFocused<Parameters extends unknown[], Result>(
    work: (...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Result> {
    return this.#evaluate(writeCall(work, parameters), await this.findFocus(), true)
  }

  /** Calls a function with the field that an earlier one has left in `globalThis.field`. */
  evaluateField<Parameters extends unknown[], Result>(
    work: (field: never, ...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Result> {
    return this.#evaluate(writeCall(work, parameters, ['globalThis.field']))
  }

  /** Finds the DevTools session of the frame that gets the keys. */
  async findFocus(): Promise<PagePlace> {
    let place: PagePlace = { sessionId: this.#view.sessionId, frameId: this.#view.targetId }
    for (;;) {
      const { sessionId } = place
      const call = {
        expression: `(${findFocusedFrame.toString()})()`,
        contextId: await this.#openWorld(sessionId, place.frameId),
      }
      const { result } = await this.#view.send<{ result: { objectId?: string } }>('Runtime.evaluate', call, sessionId)
      if (result.objectId === undefined) return place
      const { node } = await this.#view.send<{ node: { frameId?: string } }>('DOM.describeNode', result, sessionId)
      const inner = [...this.#sessions].find(([, { frameId }]) => frameId === node.frameId)
      if (!inner) return place
      place = { sessionId: inner[0], frameId: inner[1].frameId }
    }
  }

  /** Brings a node into view and answers where it can be clicked. Fails with the name of what covers it. */
  async reach(node: PageNode, ref: string): Promise<Point> {
    const { sessionId, backendNodeId } = node
    await this.#view.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }, sessionId).catch(() => {})
    let point = await this.#findRest(node, ref)
    let target: PageNode = node
    for (;;) {
      await this.#requireOpen(target, point, ref)
      const around = this.#sessions.get(target.sessionId)
      if (!around) return point
      const owner = await this.#findOwner(around.frameId, around.parent)
      const [left, top] = (await this.#readBox(around.parent, owner, ref)) as [number, number]
      point = { x: point.x + left, y: point.y + top }
      const frameId = this.#sessions.get(around.parent)?.frameId ?? this.#view.targetId
      target = { sessionId: around.parent, frameId, backendNodeId: owner }
    }
  }

  /** Answers the middle of a node once it rests, as pages scroll softly. */
  async #findRest({ sessionId, backendNodeId }: PageNode, ref: string): Promise<Point> {
    let last: Point | undefined
    for (let attempt = 0; attempt < 40; attempt++) {
      const [x1 = 0, y1 = 0, x2 = 0, , , y3 = 0] = await this.#readBox(sessionId, backendNodeId, ref)
      const point = { x: Math.round((x1 + x2) / 2), y: Math.round((y1 + y3) / 2) }
      if (last && point.x === last.x && point.y === last.y) break
      last = point
      await new Promise((resolve) => setTimeout(resolve, 30))
    }
    return last!
  }

  async #readBox(sessionId: string, backendNodeId: number, ref: string): Promise<number[]> {
    const { model } = await this.#view
      .send<{ model?: { content: number[] } }>('DOM.getBoxModel', { backendNodeId }, sessionId)
      .catch(() => ({ model: undefined }))
    if (!model || model.content.length < 8) {
      throw localizedError(`No se pudo obtener el cuadro de coordenadas para ref "${ref}"`, 'browserFailure.hidden')
    }
    return model.content
  }

  async #requireOpen(node: PageNode, { x, y }: Point, ref: string): Promise<void> {
    const { sessionId } = node
    const { cssVisualViewport } = await this.#view.send<{ cssVisualViewport: { pageX: number; pageY: number } }>(
      'Page.getLayoutMetrics',
      {},
      sessionId,
    )
    const place = { x: Math.round(x + cssVisualViewport.pageX), y: Math.round(y + cssVisualViewport.pageY) }
    const hit = await this.#view
      .send<{ backendNodeId: number; frameId: string }>('DOM.getNodeForLocation', place, sessionId)
      .catch(() => undefined)
    if (!hit) throw new Error(`"${ref}" lies outside of the visible page, and cannot be clicked.`)
    if (hit.backendNodeId === node.backendNodeId) return
    const cover: PageNode = { ...hit, sessionId }
    // An element that covers a whole frame belongs to the outer page.
    if (hit.frameId === node.frameId && (await this.#isReachedBy(node, cover))) return
    const name = await this.call(cover, nameElement)
    throw new Error(`"${ref}" cannot be clicked: ${name} lies above it. Close or click that first.`)
  }

  async #isReachedBy(node: PageNode, hit: PageNode): Promise<boolean> {
    const call = {
      functionDeclaration: isReachedBy.toString(),
      executionContextId: await this.#openWorld(node.sessionId, node.frameId),
      arguments: [{ objectId: await this.#resolve(node) }, { objectId: await this.#resolve(hit) }],
      returnByValue: true,
    }
    return readResult(await this.#view.send<Evaluation<boolean>>('Runtime.callFunctionOn', call, node.sessionId))
  }

  async #findOwner(frameId: string, parent: string): Promise<number> {
    const { backendNodeId } = await this.#view.send<{ backendNodeId: number }>('DOM.getFrameOwner', { frameId }, parent)
    return backendNodeId
  }

  async #evaluate<Result>(expression: string, place?: PagePlace, userGesture = false): Promise<Result> {
    const { sessionId, frameId } = place ?? { sessionId: this.#view.sessionId, frameId: this.#view.targetId }
    const contextId = await this.#openWorld(sessionId, frameId)
    const call = { expression, contextId, returnByValue: true, awaitPromise: true, userGesture }
    return readResult(await this.#view.send<Evaluation<Result>>('Runtime.evaluate', call, sessionId))
  }

  async #resolve({ backendNodeId, sessionId, frameId }: PageNode): Promise<string> {
    const place = { backendNodeId, executionContextId: await this.#openWorld(sessionId, frameId) }
    const { object } = await this.#view.send<{ object: { objectId: string } }>('DOM.resolveNode', place, sessionId)
    return object.objectId
  }

  /** Answers the world of our scripts in a frame. It is the same each time, until the frame leads elsewhere. */
  async #openWorld(sessionId: string, frameId: string): Promise<number> {
    const world = { frameId, worldName: OWN_WORLD }
    const { executionContextId } = await this.#view.send<{ executionContextId: number }>(
      'Page.createIsolatedWorld',
      world,
      sessionId,
    )
    return executionContextId
  }

  #forgetFrame(frameId: string): void {
    // With the page, all that is in it goes.
    this.#forget((node) => node.frameId === frameId || frameId === this.#view.targetId)
  }

  #forget(isGone: (node: PageNode) => boolean): void {
    for (const [ref, node] of this.#refs) {
      if (!isGone(node)) continue
      this.#refs.delete(ref)
      this.#names.delete(keyOf(node.sessionId, node.backendNodeId))
    }
  }
}

/** Parameters are plain data. What the page has already comes before them, by its name. */
function writeCall(
  work: (...parameters: never[]) => unknown,
  parameters: readonly unknown[],
  names: readonly string[] = [],
): string {
  const values = parameters.map((value) => JSON.stringify(value) ?? 'undefined')
  return `(${work.toString()})(${[...names, ...values].join(', ')})`
}

interface Evaluation<Result> {
  result: { value: Result }
  exceptionDetails?: { exception?: { description?: string }; text: string }
}

function readResult<Result>({ result, exceptionDetails }: Evaluation<Result>): Result {
  if (!exceptionDetails) return result.value
  // The stack follows in lines of its own.
  const [line = ''] = (exceptionDetails.exception?.description ?? exceptionDetails.text).split('\n')
  throw new Error(line.replace(/^Error: /, ''))
}

function listFrames({ frame, childFrames = [] }: FrameTree): string[] {
  return [frame.id, ...childFrames.flatMap(listFrames)]
}

function keyOf(sessionId: string, backendNodeId: number): string {
  return `${sessionId} ${backendNodeId}`
}
