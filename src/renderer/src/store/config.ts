import type { SettingKey, Settings } from '@loomdesk/ipc'
import { useCallback } from 'react'
import { i18n } from '../i18n/index.ts'
import { invoke, isRemoteClient, onEvent, Refusal } from '../ipc/index.ts'
import { pushToast } from './toasts.ts'
import { ConfigValue, type PersistConfigError } from './configValue.ts'
import { useStore } from './store.ts'

type SetConfigValue<Value> = (next: Value | ((current: Value) => Value)) => void

type ConfigBinding<Value> = [value: Value, setValue: SetConfigValue<Value>, loaded: boolean, failed: boolean]

/**
 * One setting, by its key. A change shows at once, and is taken back with a message when it could not be kept; a change that
 * was made elsewhere shows, too. For a setting that is a map, give the setter a function: it gets the stored map even when
 * that has not been read yet.
 *
 * The setting's default comes with the main process's answer. `placeholder` is shown until then, and for a setting that has
 * no default and no value.
 */
export function useConfigValue<Key extends SettingKey>(key: Key): ConfigBinding<Settings[Key] | undefined>
export function useConfigValue<Key extends SettingKey>(
  key: Key,
  placeholder: NonNullable<Settings[Key]>,
): ConfigBinding<NonNullable<Settings[Key]>>
export function useConfigValue(key: SettingKey, placeholder?: unknown): ConfigBinding<unknown> {
  const setting = getConfigValue(key)
  const { value, error } = useStore(setting)
  const setValue = useCallback<SetConfigValue<unknown>>(
    (next) => {
      if (typeof next === 'function') void setting.change((current) => next(current ?? placeholder) as unknown)
      else void setting.set(next)
    },
    [setting, placeholder],
  )
  return [value?.held ?? placeholder, setValue, value !== undefined || error !== null, error !== null]
}

const configValues = new Map<string, ConfigValue>()

function getConfigValue(key: string): ConfigValue {
  const known = configValues.get(key)
  if (known) return known
  const created = new ConfigValue(key, {
    invoke,
    isRemoteClient,
    follow: (onChange) =>
      onEvent((event) => {
        if (event.kind === 'config-changed' && event.payload.keys.includes(key)) onChange()
      }),
    onFailure: notifyPersistFailure,
  })
  configValues.set(key, created)
  return created
}

/** Changes a setting from outside components, as `useConfigValue` does. */
export function setConfigValue<Key extends SettingKey>(key: Key, value: Settings[Key]): Promise<void> {
  return getConfigValue(key).set(value)
}

/** Says that a setting was not kept, and why. */
function notifyPersistFailure({ key, reason, cause }: PersistConfigError): void {
  pushToast({ title: i18n.t('config.saveFailedTitle'), description: explain() })

  function explain(): string {
    if (reason === 'local-only') return i18n.t('config.saveFailedLocalOnly')
    return cause instanceof Refusal ? cause.message : i18n.t('config.saveFailedBody', { key })
  }
}
