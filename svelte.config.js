/**
 * Only the checks read this file, not the build. Without the filter, they would complain about
 * packages too when the project lies in a folder that is called "src".
 */
export default {
  compilerOptions: { warningFilter: ({ filename }) => !filename?.includes('node_modules') },
};
