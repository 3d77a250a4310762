/** Runs on the page. Answers the milliseconds from the next input to the picture that shows what came of it. */
export function timeFromInput(input: string, isDone: () => boolean): Promise<number> {
  return new Promise((resolve) => {
    const begin = ({ timeStamp }: Event) => {
      const look = () => {
        // What is there before a picture is in it, and the picture stands when its frame is over.
        if (isDone()) setTimeout(() => resolve(performance.now() - timeStamp))
        else requestAnimationFrame(look)
      }
      requestAnimationFrame(look)
    }
    addEventListener(input, begin, { once: true, capture: true })
  })
}
