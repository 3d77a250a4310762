import type { GitCommit } from '@loomdesk/ipc/areas/git'
import { formatTime } from '../../i18n/format.ts'

/** The message of each commit, with what tells it from others. */
export function CommitRows({ commits }: { commits: readonly GitCommit[] }) {
  return commits.map(({ hash, message, author, committedAt }) => (
    <div key={hash}>
      <p className="truncate">{message}</p>
      <p className="text-secondary text-muted tabular-nums">
        <span className="font-mono">{hash.slice(0, 7)}</span> · {author} · {formatTime(committedAt)}
      </p>
    </div>
  ))
}
