/*
 * Lists the elements that a call would act on, each by role and name, with the page's title and
 * address below them.
 */
import type { ApprovalPage } from '@loomdesk/ipc/areas/approval'
import { useTranslation } from '../../i18n/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'

/**
 * Each of these has its own text under `browser.roles`, so a new role needs a translation as well.
 */
const KNOWN_ROLES = [
  'button',
  'checkbox',
  'combobox',
  'link',
  'listbox',
  'menuitem',
  'option',
  'radio',
  'searchbox',
  'slider',
  'spinbutton',
  'switch',
  'tab',
  'textbox',
] as const

/** Where a call would act in the built-in browser, for the card that asks about it. */
export function PageCall({ page: { title, url, elements } }: { page: ApprovalPage }) {
  const { t } = useTranslation()
  return (
    <div className="mt-3 wrap-anywhere">
      {Object.entries(elements).map(([field, { role, name }]) => {
        // Compares in lower case: "Button" finds `button`, while a role outside the list, such as
        // "heading", falls back to `other`.
        const known = KNOWN_ROLES.find((one) => one === role.toLowerCase())
        return (
          <p key={field}>
            {t(`browser.roles.${known ?? 'other'}`)} <span className="font-medium">{showHiddenCharacters(name)}</span>
          </p>
        )
      })}
      <p className="text-muted">
        {showHiddenCharacters(title)} · {showHiddenCharacters(url)}
      </p>
    </div>
  )
}
