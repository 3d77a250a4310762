import { useDraft } from '../../store/index.ts'
import { readFields, type ProviderFields, type ProviderSubject } from './providerFields.ts'

/** What a person has typed about a provider. With the key that may be in it, it lies in the page's memory only. */
export function useProviderDraft(subject: ProviderSubject) {
  const { provider, entry } = subject
  const stored = readFields(subject)
  const { value: fields, write, end } = useDraft(`provider ${provider?.id ?? `of ${entry?.id}`}`, stored)
  const { write: noteSubject } = useLastEdited()
  return {
    fields,
    isEdited: Object.entries(stored).some(([name, value]) => fields[name as keyof ProviderFields] !== value),
    write(next: ProviderFields) {
      write(next)
      noteSubject(subject)
    },
    end,
  }
}

/** The provider whose page was left with something on it that is not saved. */
export function useUnsavedProvider(): ProviderSubject | undefined {
  const { value: subject } = useLastEdited()
  const { isEdited } = useProviderDraft(subject)
  return isEdited ? subject : undefined
}

const useLastEdited = () => useDraft<ProviderSubject>('last edited provider', {})
