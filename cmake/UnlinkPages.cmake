# Runs at the end of an installation. Links among the installed pages and examples work, and a link to any other file of
# the source tree becomes plain text.
file(GLOB_RECURSE pages "${pages_folder}/*.md")
foreach(page IN LISTS pages)
  file(READ "${page}" text)
  string(REPLACE "../Database/Server/ProtocolTest/database_client.py" "../examples/database_client.py" text "${text}")
  string(REGEX REPLACE "\\[([^]]*)\\]\\((\\.\\./)+(Database|Testing|Toolkits|benchmarks|include)[^)]*\\)" "\\1" text "${text}")
  file(WRITE "${page}" "${text}")
endforeach()
