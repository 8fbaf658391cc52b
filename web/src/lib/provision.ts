import { safeSessionRemove } from '@/utils/safe-storage'

/** Forgets the set-up that an earlier version of the page followed. */
export function clearProvisionOperation() {
  safeSessionRemove('tavro.provision.operationId')
  safeSessionRemove('tavro.provision.instanceId')
}
