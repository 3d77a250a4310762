/*
 * Finds the handler for a request by its method and exact path and turns what the handler throws
 * into a JSON answer. Handlers get their input through readQuery or readBody, which both end in
 * check and give either the schema's output or a refusal with 400. A refusal travels up as an
 * exception to answerRequest, while other errors are logged there and answered with a general
 * code.
 */
import { isDbFullError } from '@loomdesk/engine-shared/db'
import type { z } from 'zod'

export interface ServiceLog {
  info(context: object, message: string): void
  error(context: object, message: string): void
}

/** The routes by method and path, such as "GET /get-session". */
export type Routes = Record<`${'GET' | 'POST'} /${string}`, Route>

export type Route = (request: Request) => Response | Promise<Response>

/** An expected refusal. Its code is all that the caller learns. */
export class HttpRefusal extends Error {
  override readonly name = 'HttpRefusal'
  readonly status: number
  readonly code: string

  constructor(status: number, code: string) {
    super(code)
    this.status = status
    this.code = code
  }
}

export async function answerRequest(routes: Routes, request: Request, log: ServiceLog): Promise<Response> {
  const { pathname } = new URL(request.url)
  const name = `${request.method} ${pathname}`
  // Callers tell by the missing code that the service is too old for what they ask.
  if (!Object.hasOwn(routes, name)) return Response.json({}, { status: 404 })
  try {
    // Without the await, a rejected promise would leave this function past the catch.
    return await (routes as Record<string, Route>)[name]!(request)
  } catch (error) {
    if (error instanceof HttpRefusal) return Response.json({ code: error.code }, { status: error.status })
    log.error({ err: error, route: name }, 'The account service could not answer')
    if (isDbFullError(error)) return Response.json({ code: 'DISK_FULL' }, { status: 507 })
    return Response.json({ code: 'INTERNAL_ERROR' }, { status: 500 })
  }
}

export function readQuery<Schema extends z.ZodType>(request: Request, schema: Schema): z.output<Schema> {
  // The values are strings, and of a repeated parameter the last one counts: a=1&a=2 gives { a:
  // '2' }.
  return check(Object.fromEntries(new URL(request.url).searchParams), schema)
}

export async function readBody<Schema extends z.ZodType>(request: Request, schema: Schema): Promise<z.output<Schema>> {
  // A body that is not JSON becomes undefined, so the schema decides about it as about other
  // input.
  return check(await request.json().catch(() => undefined), schema)
}

function check<Schema extends z.ZodType>(input: unknown, schema: Schema): z.output<Schema> {
  const reading = schema.safeParse(input)
  if (!reading.success) throw new HttpRefusal(400, 'INVALID_REQUEST')
  return reading.data
}
