/*
 * Checks which addresses are turned into a plain HTTPS base and which give an empty text, with
 * IPv4 ranges tested at their edges.
 */
import { expect, it } from 'vitest'
import { normalizePublicWebhookBase } from './webhook-public-base'

it.each([
  ['HTTPS://Hooks.Example.COM./', 'https://hooks.example.com'],
  ['https://local.example.com', 'https://local.example.com'],
  ['https://0x08080808', 'https://8.8.8.8'],
])('reads %s as %s', (raw, base) => {
  expect(normalizePublicWebhookBase(raw)).toBe(base)
})

it.each([
  'http://example.com',
  'https://example.com:443',
  'https://example.com/hook',
  'https://example.com?a=1',
  'https://example.com#a',
  'https://me@example.com',
  'https://intranet',
  'https://a..com',
  'https://nas.home.arpa',
  'https://[2606:4700::1]',
  'https://010.8.8.8',
  'https://2130706433',
  'example.com',
])('refuses %s', (raw) => {
  expect(normalizePublicWebhookBase(raw)).toBe('')
})

it.each([
  ['172.16.0.0', '172.15.255.255'],
  ['172.31.255.255', '172.32.0.0'],
  ['100.64.0.0', '100.63.255.255'],
  ['100.127.255.255', '100.128.0.0'],
  ['192.0.2.1', '192.0.1.1'],
  ['198.19.255.255', '198.20.0.0'],
  ['224.0.0.0', '223.255.255.255'],
  ['255.255.255.255', '1.0.0.0'],
])('refuses %s and takes its neighbour %s', (inside, outside) => {
  expect(normalizePublicWebhookBase(`https://${inside}`)).toBe('')
  expect(normalizePublicWebhookBase(`https://${outside}`)).toBe(`https://${outside}`)
})
