import type { InstructionSource } from '@loomdesk/ipc/areas/instructions'
import { useTranslation } from '../../i18n/index.ts'

interface SourceListProps {
  title: string
  hint: string
  sources: readonly InstructionSource[]
}

/** Files with instructions, those of the project apart from the person's own. */
export function SourceList({ title, hint, sources }: SourceListProps) {
  const { t } = useTranslation()
  const origins = [
    { label: t('instructions.ofProject'), files: sources.filter(({ ofProject }) => ofProject) },
    { label: t('instructions.own'), files: sources.filter(({ ofProject }) => !ofProject) },
  ]
  return (
    <div>
      <h3 className="font-medium">{title}</h3>
      <p className="text-secondary text-pretty text-muted">{hint}</p>
      {origins.map(
        ({ label, files }) =>
          files.length > 0 && (
            <section key={label} aria-label={label} className="mt-3">
              <h4 className="text-secondary text-muted">{label}</h4>
              <ul>
                {files.map((file) => (
                  <SourceRow key={file.path} source={file} />
                ))}
              </ul>
            </section>
          ),
      )}
    </div>
  )
}

function SourceRow({ source: { name, path, disabled, problem } }: { source: InstructionSource }) {
  const { t } = useTranslation()
  return (
    <li className="py-1.5">
      <div className="flex items-baseline justify-between gap-4">
        <span className="min-w-0 wrap-anywhere">{name}</span>
        {disabled && <span className="shrink-0 text-secondary text-muted">{t('instructions.disabled')}</span>}
      </div>
      <p className="font-mono text-code wrap-anywhere text-muted">{path}</p>
      {problem && (
        <p className="text-secondary text-pretty text-warning">
          {t(`instructions.problems.${problem.reason}`, { detail: problem.detail })}
        </p>
      )}
    </li>
  )
}
