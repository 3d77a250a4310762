import { useCallback, useSyncExternalStore } from 'react'
import { pushToast } from '../components/ui/index.ts'
import { i18n } from '../i18n/index.ts'
import { invoke, isRemoteClient } from '../ipc/index.ts'
import { ConfigValues, PersistConfigError } from './configValues.ts'

const configValues = new ConfigValues({
  invoke,
  isRemoteClient,
  onFailure: (error) => notifyPersistFailure(error.key, error),
})

type SetConfigValue<Value> = (next: Value | ((current: Value) => Value)) => void

/**
 * One setting. A change shows at once, and is taken back with a message when it could not be kept. For a setting that is a
 * map, give the setter a function: it gets the stored map even when that has not been read yet.
 */
export function useConfigValue<Value>(
  key: string,
  fallback: Value,
): [value: Value, setValue: SetConfigValue<Value>, loaded: boolean, failed: boolean] {
  const subscribe = useCallback((listener: () => void) => configValues.subscribe(key, listener), [key])
  const { value, loaded, failed } = useSyncExternalStore(subscribe, () => configValues.get(key))
  const setValue = useCallback<SetConfigValue<Value>>(
    (next) => {
      if (typeof next === 'function') {
        const change = next as (current: Value) => Value
        void configValues.change(key, (current) => change((current ?? fallback) as Value))
      } else {
        void configValues.set(key, next)
      }
    },
    [key, fallback],
  )
  return [(value ?? fallback) as Value, setValue, loaded, failed]
}

/** Says that a setting was not kept, and why. */
function notifyPersistFailure(key: string, error: unknown): void {
  const failure = error instanceof PersistConfigError ? error : new PersistConfigError(key, 'write-failed', error)
  pushToast({
    title: i18n.t('config.saveFailedTitle'),
    description:
      failure.reason === 'local-only'
        ? i18n.t('config.saveFailedLocalOnly')
        : i18n.t('config.saveFailedBody', { key: failure.key }),
  })
}
