import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { keepDamagedFile, readJsonFile } from '../base/atomic-file.js'
import { changeFile } from '../base/change-file.js'
import { fieldsOf, isRecord } from '../shared/read-value.js'

type Preferences = Record<string, string | null>

/** The content of onboarding.json. Every field may be missing; unknown fields of other versions are kept. */
export interface OnboardingRecord {
  /** Set once the first-run steps are done. */
  completedAt?: string
  vendor?: string | null
  /** The user accepted the terms of the free engine, in this version. */
  quorlixConsent?: { version: number; acceptedAt: string } | null
  /** For each vendor: session option to preferred value. Null: the agent's own default. */
  options?: Record<string, Preferences>
  /** Older versions stored only the model of each vendor. */
  models?: Record<string, string>
}

const CONSENT_VERSION = 1

const asRecord = <Value>(value: unknown) => fieldsOf(value) as Record<string, Value>

/** Stores the first-run choices, the consent to the free engine, and each agent's preferred options. */
export function makeOnboardingState(userDataDir: string, { now = () => new Date() } = {}) {
  const path = join(userDataDir, 'onboarding.json')

  /** Null when the file exists but holds no record. */
  function stored(): OnboardingRecord | null {
    const file = readJsonFile(path)
    if (file.state === 'missing') return {}
    return file.state === 'read' && isRecord(file.value) ? (file.value as OnboardingRecord) : null
  }
  const read = () => stored() ?? {}

  function change(next: (record: OnboardingRecord) => Partial<OnboardingRecord>) {
    changeFile(path, () => {
      const record = stored()
      const changed = { ...record, ...next(record ?? {}) }
      return {
        data: `${JSON.stringify(changed)}\n`,
        value: null,
        beforeReplacing() {
          if (!record) keepDamagedFile(path)
        },
      }
    })
  }

  return {
    read,
    hasQuorlixConsent() {
      const { version, acceptedAt } = asRecord(read().quorlixConsent)
      return version === CONSENT_VERSION && typeof acceptedAt === 'string'
    },
    /** Only `true` counts as consent. */
    setQuorlixConsent(accepted: unknown) {
      const consent = { version: CONSENT_VERSION, acceptedAt: now().toISOString() }
      change(() => ({ quorlixConsent: accepted === true ? consent : null }))
    },
    isCompleted: () => typeof read().completedAt === 'string',
    complete({ vendor }: { vendor?: string | null } = {}) {
      change(() => ({ completedAt: now().toISOString(), vendor: vendor || null }))
    },
    setVendor(vendor: string | null) {
      change(() => ({ vendor: vendor || null }))
    },
    setOption(vendor: string, id: string, value: string | null) {
      change(({ options }) => {
        const all = asRecord<Preferences>(options)
        return { options: { ...all, [vendor]: { ...asRecord<string | null>(all[vendor]), [id]: value || null } } }
      })
    },
    prefs(vendor: string): Preferences {
      const { models, options } = read()
      const model = asRecord<string>(models)[vendor]
      return { ...(model && { model }), ...asRecord<string | null>(asRecord(options)[vendor]) }
    },
    /** The next start is a first start again, also without the consent. */
    reset() {
      rmSync(path, { force: true })
    },
  }
}

export type OnboardingState = ReturnType<typeof makeOnboardingState>
