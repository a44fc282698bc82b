// This import must stay first: it sets the data folder, which other modules read on loading.
import './unit-home.ts';
import { openNetwork } from '../main/base/network/net-fetch.ts';
import { requestHeadersFor } from '../main/core/request-headers.ts';

openNetwork({ headersFor: requestHeadersFor });
