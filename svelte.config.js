/**
 * Only the checks read this file, not the build. In a folder that is called "src", they would complain
 * about packages too.
 */
export default {
  compilerOptions: { warningFilter: ({ filename }) => !filename?.includes('node_modules') },
};
