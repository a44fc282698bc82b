/**
 * The address with https in place of http. Old documents name http addresses, where anybody on the
 * way could answer, although the services have long offered https too.
 */
export function overHttps(address: string): string {
  const url = URL.parse(address);
  if (url?.protocol !== 'http:' || isLoopbackHost(url.hostname)) return address;
  url.protocol = 'https:';
  return url.href;
}

/** Whether a host name or address, as a URL writes it, means this machine. */
export function isLoopbackHost(host: string): boolean {
  return (
    host === 'localhost' ||
    host.endsWith('.localhost') ||
    host === '[::1]' ||
    host === '::1' ||
    /^127(\.\d{1,3}){3}$/.test(host)
  );
}
