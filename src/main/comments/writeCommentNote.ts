import type { LineComment } from '@loomdesk/ipc/areas/comment'

/** Tells an agent what its person says about its changes. No line begins as the notes of the application do. */
export function writeCommentNote(comments: readonly LineComment[]): string {
  const parts = comments.map(({ file, line, code, isRemoved, summary }) => {
    const place = `- ${JSON.stringify(file)}, line ${line}${isRemoved ? ' of the last commit, which you have removed' : ''}`
    return [place + (code ? `: ${JSON.stringify(code)}` : ''), ...summary.split('\n').map((text) => `  ${text}`)].join(
      '\n',
    )
  })
  return `The user has read the changes in the working folder and comments on these lines:\n${parts.join('\n')}`
}
