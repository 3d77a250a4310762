/*
 * Sorts instruction files under up to three headings: those of the project, the person's own and
 * those that come with the application. The caller hands over one flat list and two callbacks, one
 * for optional words about a file and one for what stands at the end of its row. SourceText fills
 * the rest of the row and turns a file's problem into a translated sentence.
 */
import type { InstructionSource } from '@loomdesk/ipc/areas/instructions'
import type { ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'

/**
 * An absent or empty text leaves no paragraph behind, as SourceText tests both for truth before it
 * draws them.
 */
interface Details {
  description?: string | undefined
  note?: string | undefined
}

interface SourceListProps<Source> {
  title: string
  hint: string
  sources: readonly Source[]
  /** What it says beyond its name, and what else is to be known of it. */
  describe?(source: Source): Details
  /** Stands behind the name. */
  renderState(source: Source): ReactNode
}

/** Files with instructions, by who brings them. */
export function SourceList<Source extends InstructionSource>({
  title,
  hint,
  sources,
  describe,
  renderState,
}: SourceListProps<Source>) {
  const { t } = useTranslation()
  // The second filter takes what neither flag claims, so a source without flags counts as the
  // person's own. A source stands in one group as long as it does not carry both flags. A group
  // without files loses its heading too.
  const origins = [
    { label: t('instructions.ofProject'), files: sources.filter(({ ofProject }) => ofProject) },
    { label: t('instructions.own'), files: sources.filter(({ ofProject, managed }) => !ofProject && !managed) },
    { label: t('instructions.managed'), files: sources.filter(({ managed }) => managed) },
  ]
  return (
    <div>
      <h3 className="font-medium">{title}</h3>
      <p className="text-secondary text-pretty text-muted">{hint}</p>
      {origins.map(
        ({ label, files }) =>
          files.length > 0 && (
            <div key={label} className="mt-3">
              <h4 className="text-secondary text-muted">{label}</h4>
              <ul>
                {files.map((file) => (
                  <li key={file.path} className="flex items-start justify-between gap-4 py-1.5">
                    <SourceText source={file} {...describe?.(file)} />
                    {renderState(file)}
                  </li>
                ))}
              </ul>
            </div>
          ),
      )}
    </div>
  )
}

function SourceText({ source, description, note }: Details & { source: InstructionSource }) {
  const { t } = useTranslation()
  // The reason becomes the last part of a translation key, so a new reason needs its text under
  // instructions.problems. With reason "large" and detail "1 MB" the English line ends in "larger
  // than 1 MB."
  const { name, path, problem } = source
  return (
    <div className="min-w-0 wrap-anywhere">
      <div>{name}</div>
      {description && <p className="text-secondary text-pretty text-muted">{description}</p>}
      <p className="font-mono text-code text-muted">{path}</p>
      {note && <p className="text-secondary text-pretty">{note}</p>}
      {problem && (
        <p className="text-secondary text-pretty text-warning">
          {t(`instructions.problems.${problem.reason}`, { detail: problem.detail })}
        </p>
      )}
    </div>
  )
}
