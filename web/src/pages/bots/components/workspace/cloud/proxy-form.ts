import type { WorkspaceEgressProxy, WorkspaceEgressProxyChange } from '@tavro/sdk'

export type ProxyForm = ReturnType<typeof proxyFormOf>

/** The password starts empty, since the server never returns it. */
export const proxyFormOf = (proxy: WorkspaceEgressProxy) => ({
  address: proxy.address ?? '',
  username: proxy.username ?? '',
  password: '',
  tls: proxy.tls ?? false,
  tlsServerName: proxy.tls_server_name ?? '',
})

/** What is wrong with each field, as catalog keys. */
export function proxyFormProblems(form: ProxyForm): Partial<Record<keyof ProxyForm, string>> {
  const address = form.address.trim()
  const hasUsername = form.username.trim() !== ''
  return {
    ...(!/^\S+:\d{1,5}$/.test(address) && {
      address: address ? 'workspaceEgressProxy.addressFormat' : 'workspaceEgressProxy.addressRequired',
    }),
    ...(hasUsername && !form.password && { password: 'workspaceEgressProxy.credentialsPair' }),
    ...(!hasUsername && form.password !== '' && { username: 'workspaceEgressProxy.credentialsPair' }),
  }
}

export const proxyChangeOf = (form: ProxyForm): WorkspaceEgressProxyChange => ({
  address: form.address.trim(),
  username: form.username.trim() || undefined,
  password: form.password || undefined,
  tls: form.tls,
  tls_server_name: (form.tls && form.tlsServerName.trim()) || undefined,
})
