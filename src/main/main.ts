// The start file of the desktop application: every service is built here and handed to those that need it.

