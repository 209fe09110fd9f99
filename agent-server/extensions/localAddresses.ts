import { BlockList, isIP } from 'node:net';

const LOCAL_NAME = /^[^.]*$|\.(?:localhost|local|localdomain|internal|lan|home|home\.arpa)$/;

/** The IPv4 rows also hold for such an address written in IPv6. */
const LOCAL_NETWORKS = `
  0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.0.0.0/24
  192.168.0.0/16 198.18.0.0/15 224.0.0.0/3 ::/96 64:ff9b::/32 2002::/16 fc00::/7 fe80::/9 ff00::/8`;

const familyOf = (address: string) => (isIP(address) === 4 ? 'ipv4' : 'ipv6');

const networks = new BlockList();
for (const network of LOCAL_NETWORKS.trim().split(/\s+/)) {
  const [address = '', prefix] = network.split('/');
  networks.addSubnet(address, Number(prefix), familyOf(address));
}

/** Whether an address names this computer or a private network. Names are not looked up. */
export function isLocalAddress({ hostname }: URL): boolean {
  const host = hostname.replace(/^\[|\]$|\.+$/g, '');
  return isIP(host) ? networks.check(host, familyOf(host)) : LOCAL_NAME.test(host);
}
