let asked: Promise<unknown>[] = []

/**
 * Lets requests that leave in one go be answered in one go, so that the window is drawn once for all of them. One that fails
 * fails at once.
 */
export async function answerTogether<Answer>(request: Promise<Answer>): Promise<Answer> {
  if (asked.length === 0) setTimeout(() => (asked = []))
  const others = asked
  others.push(request)
  const answer = await request
  await Promise.allSettled(others)
  return answer
}
