/**
 * The address with https in place of http. Documents that are old enough name plain http, where
 * anybody on the way could answer; the services themselves have long had both.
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
