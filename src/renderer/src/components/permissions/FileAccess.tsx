/*
 * Shows which files agents can reach in a session and lets the person change the preset behind it.
 * One reading of the session's scope feeds everything here: the chosen preset, the folders and
 * rules in effect, the rules with errors and those the project brings along. Changes do not touch
 * that reading directly; they go to the settings or to the main process, and the card shows them
 * once the scope is read again.
 */
import type { Settings } from '@loomdesk/ipc'
import type { ScopeSnapshot } from '@loomdesk/ipc/areas/permission'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { setConfigValue, tellFailure } from '../../store/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, InlineError, SegmentedControl } from '../ui/index.ts'
import { usePermissionReading } from './usePermissionReading.ts'

/** From the narrowest to the widest. */
const presets = ['estricto', 'normal', 'confiado'] as const satisfies readonly Settings['permissions.quickScope'][]

/** Which files agents may touch: the preset for every session, and what comes of it in this one. */
export function FileAccess({ session }: { session: Pick<SessionSummary, 'id' | 'title'> }) {
  const { t } = useTranslation()
  const { value: scope, error } = usePermissionReading(() => invoke('permission:scopeGet', { sessionId: session.id }))
  // Undefined while the scope is unknown and also when it holds something other than the three
  // presets. In the latter case the hint speaks of a custom setting and no segment is selected.
  const quick = presets.find((name) => name === scope?.quick)
  return (
    <SectionCard title={t('permissions.files')}>
      {error !== null && <InlineError>{error}</InlineError>}
      {scope && (
        <>
          <SettingRow
            label={t('permissions.outside')}
            hint={quick ? t(`permissions.quickHint.${quick}`) : t('permissions.quickCustom')}
          >
            <SegmentedControl
              label={t('permissions.outside')}
              options={presets.map((value) => ({ value, label: t(`permissions.quick.${value}`) }))}
              // Only what is stored has an effect, so nothing shows before that.
              value={quick ?? ''}
              onValueChange={(next) => void setConfigValue('permissions.quickScope', next)}
              className="*:flex-1"
            />
          </SettingRow>
          <div>
            <h3 className="font-medium">{t('permissions.scopeOf', { session: session.title })}</h3>
            <AccessList access={scope} />
            {scope.errors.map(({ text, message }) => (
              <InlineError key={text + message} className="mt-2">
                {t('permissions.ruleError', { rule: text, message: translateEngineText(message) })}
              </InlineError>
            ))}
          </div>
          {scope.projectRules && <ProjectRules rules={scope.projectRules} />}
        </>
      )}
    </SectionCard>
  )
}

/** The rules that a project brings along open nothing beyond it until the person trusts them. */
function ProjectRules({ rules }: { rules: NonNullable<ScopeSnapshot['projectRules']> }) {
  const { t } = useTranslation()
  const { projectPath, sha256, trusted } = rules
  // The hash of the displayed rules goes along, so the decision names this very content and not
  // just the project. The button works both ways by sending the opposite of the present `trusted`.
  const change = () =>
    tellFailure(
      invoke('permission:trustProjectRules', { projectPath, sha256, trusted: !trusted }),
      t('permissions.trustFailed'),
    )
  return (
    <div>
      <h3 className="font-medium">{t('permissions.projectRules')}</h3>
      <p className="text-secondary text-pretty text-muted">
        {t(trusted ? 'permissions.projectRulesTrusted' : 'permissions.projectRulesHint')}
      </p>
      <AccessList access={rules} />
      <Button variant="secondary" className="mt-3" onClick={() => void change()}>
        {t(trusted ? 'permissions.distrust' : 'permissions.trust')}
      </Button>
    </div>
  )
}

/**
 * Lists folders and rules in one form, for the session's scope as well as for the rules of a
 * project. A path that occurs more than once among `roots` gets one line, with the access of its
 * last entry.
 */
function AccessList({ access: { roots, rules } }: { access: Pick<ScopeSnapshot, 'roots' | 'rules'> }) {
  const { t } = useTranslation()
  // Whatever may be written is listed for reading, too.
  const folders = new Map(roots.map(({ path, access }) => [path, access === 'write' ? 'all' : access]))
  // Folders come first and count as allowed; the rules follow in their given order with their own
  // action. A root with `write` access has become `all` by now, so its line says that everything
  // is allowed there.
  const lines = [
    ...[...folders].map(([path, access]) => ({ path, access, action: 'allow' })),
    ...rules.map(({ pattern, kind, action }) => ({ path: pattern, access: kind, action })),
  ]
  // The key joins action, access and path, as one path may have several rules.
  return (
    <ul className="mt-1">
      {lines.map(({ path, access, action }) => (
        <li
          key={`${action} ${access} ${path}`}
          className="flex flex-wrap items-baseline justify-between gap-x-4 py-0.5"
        >
          <code className="min-w-0 font-mono text-code wrap-anywhere">{path}</code>
          <span className="text-secondary text-muted">{describeRule(access, action)}</span>
        </li>
      ))}
    </ul>
  )

  // Any kind besides `read` and `write` is worded as `all`, and any action besides `allow` and
  // `deny` as `ask`, so that only these translation keys are needed. For example, `read` and
  // `deny` put the text of `permissions.access.read` into `permissions.actions.deny`.
  function describeRule(kind: string, action: string): string {
    const access = t(`permissions.access.${kind === 'read' || kind === 'write' ? kind : 'all'}`)
    return t(`permissions.actions.${action === 'allow' || action === 'deny' ? action : 'ask'}`, { access })
  }
}
