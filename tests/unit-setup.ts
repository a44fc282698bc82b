// First: the paths are fixed when their module loads.
import './unit-home.ts';
import { openNetwork } from '../main/base/network/net-fetch.ts';
import { requestHeadersFor } from '../main/core/request-headers.ts';

openNetwork({ headersFor: requestHeadersFor });
